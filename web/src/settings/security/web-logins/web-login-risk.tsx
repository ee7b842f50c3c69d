import { WEB_LOGIN_RISK } from '@norv/shared/web-logins/records';
import { Alert } from '../../../ui/card.tsx';
import { TriangleAlertIcon } from '../../../ui/icons.ts';

export function WebLoginRisk() {
  return (
    <Alert tone="waiting" icon={<TriangleAlertIcon aria-hidden />}>
      {WEB_LOGIN_RISK}
    </Alert>
  );
}
