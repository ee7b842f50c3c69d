/** Loaded into a daemon from outside: at each signal it prints what its process has used. See `usageOf`. */
process.on('SIGUSR2', () => {
  const { user, system } = process.cpuUsage();
  console.log(`usage ${process.memoryUsage.rss() / 1e6} ${(user + system) / 1000} ${performance.now()}`);
});
