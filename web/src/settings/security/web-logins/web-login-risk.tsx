/*
 * Shows the shared risk text as a warning, in both the login dialog and group.
 */
import { WEB_LOGIN_RISK } from '@norv/shared/web-logins/records';
import { TriangleAlertIcon } from '../../../ui/icons.ts';
import { Alert } from '../../../ui/layout/card.tsx';

export function WebLoginRisk() {
  return (
    <Alert tone="waiting" icon={<TriangleAlertIcon aria-hidden />}>
      {WEB_LOGIN_RISK}
    </Alert>
  );
}
