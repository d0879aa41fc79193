/**
 * Throws at the call itself, even where the function type it is assigned to promises a Promise.
 */
export const notBuilt = (): never => {
  throw new Error('[ChatService] Not built yet')
}
