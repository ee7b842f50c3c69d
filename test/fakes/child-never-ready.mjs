/** A child for the runner that talks, but never says that it is ready. */
process.send?.({ ready: 'yes' });
setTimeout(() => {}, 600_000);
