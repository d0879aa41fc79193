/** Returns a function that calls all the given stop functions. */
export const combineStops =
  (...stops: ((() => void) | undefined)[]) =>
  (): void => {
    for (const stop of stops) stop?.()
  }
