/** Bookings and the sums over them. */
export const costs = {};
