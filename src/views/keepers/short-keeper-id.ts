/** Shortens a keeper's DID for display, keeping its start and end. */
export const shortKeeperId = (did: string): string =>
  did.length > 30 ? `${did.slice(0, 18)}...${did.slice(-8)}` : did
