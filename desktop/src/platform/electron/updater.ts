import type { Updater } from '../index.ts';

/** Loaded when it is first needed, because only installed apps update themselves. */
export async function loadUpdater(): Promise<Updater> {
  const { autoUpdater } = await import('electron-updater');
  return {
    configure({ feed, channel }) {
      autoUpdater.setFeedURL({ provider: 'generic', url: feed });
      autoUpdater.autoDownload = true;
      autoUpdater.autoInstallOnAppQuit = true;
      autoUpdater.channel = channel;
      // Setting the channel has enabled downgrades, so disable them again.
      autoUpdater.allowDowngrade = false;
    },
    async check() {
      const result = await autoUpdater.checkForUpdates();
      // A failed download is reported by an event, so ignore the rejected promise.
      result?.downloadPromise?.catch(() => {});
    },
    install: () => autoUpdater.quitAndInstall(),
    onEvent(listener) {
      autoUpdater.on('update-available', ({ version }) => listener({ type: 'available', version }));
      autoUpdater.on('update-not-available', () => listener({ type: 'none' }));
      autoUpdater.on('download-progress', ({ percent }) => listener({ type: 'progress', percent }));
      autoUpdater.on('update-downloaded', ({ version }) => listener({ type: 'downloaded', version }));
      autoUpdater.on('error', (error) => listener({ type: 'error', error }));
    },
  };
}
