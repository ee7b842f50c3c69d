/*
 * Gives the page its bridge: `installBridge` gets the message functions and a way to publish the
 * result to the page's isolated world.
 */
import { contextBridge, ipcRenderer } from 'electron';
import { installBridge } from '../../channels/bridge.ts';

installBridge(
  {
    request: (channel, ...args) => ipcRenderer.invoke(channel, ...args),
    synchronous: (channel) => ipcRenderer.sendSync(channel),
    send: (channel, ...args) => ipcRenderer.send(channel, ...args),
    subscribe(channel, listener) {
      // Drops Electron's event, and is kept so that `off` removes the same function.
      const receive = (_event: unknown, value: unknown) => listener(value);
      ipcRenderer.on(channel, receive);
      return () => ipcRenderer.off(channel, receive);
    },
  },
  (name, bridge) => contextBridge.exposeInMainWorld(name, bridge),
);
