// Asks the browser to quit. Exits with 0 once the browser has taken the request, and with 1 after 3 s without.
setTimeout(() => process.exit(1), 3000);
process.on('uncaughtException', () => process.exit(1));

const { webSocketDebuggerUrl } = await (await fetch('http://127.0.0.1:9222/json/version')).json();
const socket = new WebSocket(webSocketDebuggerUrl);
let isSent = false;
socket.onopen = () => {
  socket.send(JSON.stringify({ id: 1, method: 'Browser.close' }));
  isSent = true;
};
// The browser may drop the connection instead of answering.
for (const event of ['message', 'close', 'error']) {
  socket.addEventListener(event, () => process.exit(isSent ? 0 : 1));
}
