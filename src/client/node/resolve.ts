/** Looks for a local node that serves this page. Does nothing in a browser, where there is none. */
export async function resolveNodeFacade(): Promise<void> {}

/** Permanently closes the connection to the local node. */
export function releaseNodeFacade(): void {}
