/** Looks for a local node that serves this page. In a browser there is none. */
export async function resolveNodeFacade(): Promise<void> {}

/** Ends the link to the local node for good. */
export function releaseNodeFacade(): void {}
