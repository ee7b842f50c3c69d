/**
 * Preloaded into a daemon. At each signal it prints the memory and the processor time of its process, for `usageOf`.
 */
process.on('SIGUSR2', () => {
  const { user, system } = process.cpuUsage();
  console.log(`usage ${process.memoryUsage.rss() / 1e6} ${(user + system) / 1000} ${performance.now()}`);
});
