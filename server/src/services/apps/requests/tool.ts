/** The name and the input of the tool with which agents ask for an app, in chats and in tasks. */
import { oneOf, schema, text } from '#base/mcp/schema.ts';

export const APP_REQUESTS_TOOL = 'request_app';

export const APP_REQUESTS_SCHEMA = schema(
  {
    service: text(
      'Name des Dienstes, z. B. „Linear“, „Notion“, „GitHub“, „Google Kalender“, „Venice“. Kennst du keinen Anbieter, nenn die Fähigkeit kurz auf Englisch (danach wird gesucht), z. B. „image generation“, „text to speech“.',
    ),
    reason: text('Ein Satz, wofür du ihn brauchst, z. B. „um die offenen Tickets aus dem Sprint zu lesen“.'),
    scope: oneOf(
      ['read', 'all'],
      '„read“ reicht zum Nachschauen; „all“, wenn du dort auch anlegen/ändern musst. Standard: read.',
    ),
  },
  ['service', 'reason'],
);
