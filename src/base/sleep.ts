/** Resolves after `ms` milliseconds; by default, in the next task. */
export const sleep = (ms = 0): Promise<void> => new Promise((resolve) => setTimeout(resolve, ms))
