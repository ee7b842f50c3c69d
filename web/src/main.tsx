import './styles.css';
import { createRoot, type Root } from 'react-dom/client';
import { onServerEvent } from './client/events/dispatch.ts';
import { startClient } from './client/start.ts';
import { AppRoot } from './shell/app-root.tsx';
import { showPairingRequest } from './shell/pairing-request.ts';
import { applyTheme } from './ui/theme.ts';
import { Toaster } from './ui/toast.tsx';
import { TooltipProvider } from './ui/tooltip.tsx';
import { applyAppearance } from './widgets/appearance.ts';

applyAppearance();
applyTheme();
const element = document.getElementById('root');
if (!element) throw new Error('The page has no element #root');
void start(createRoot(element));

async function start(root: Root): Promise<void> {
  onServerEvent(showPairingRequest);
  startClient();
  root.render(
    <TooltipProvider>
      <AppRoot />
      <Toaster />
    </TooltipProvider>,
  );
}
