/** Leaves no history entry, so that Back cannot bring back the page of an erased account. */
export const loadStartPage = (): void => location.replace('/')
