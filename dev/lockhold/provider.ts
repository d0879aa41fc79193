// Runs in the page's own world, where it offers the extension's operations as `window.kiv`. Only the
// block keeps its names out of the page's global scope.
{
  // A page can call only the names listed here. Whether an operation is carried out is decided by
  // the worker.
  const operations = [
    'status',
    'connect',
    'disconnect',
    'identity',
    'proveDidOwnership',
    'verifyHolds',
    'config',
    'chats',
    'settings',
    'rememberPools',
    'rememberChats',
    'rememberSettings',
    'signMetadata',
    'signContent',
    'signInviteToken',
    'openContent',
    'sealMessage',
    'sealMembership',
    'chatKeyHandles',
    'learnChatKeys',
  ]
  interface Call {
    resolve(value: unknown): void
    reject(error: Error): void
  }
  // A call's id is its index here, so entries are never removed: that would shift the ids of calls
  // still waiting.
  const calls: Call[] = []

  const call = (operation: string, argument: unknown): Promise<unknown> =>
    new Promise((resolve, reject) => {
      // `push` returns the new length, so the first call gets id 0.
      const id = calls.push({ resolve, reject }) - 1
      window.postMessage({ lockhold: 'request', id, operation, argument }, location.origin)
    })

  const provider = {
    protocol: 'kiv-lockhold/1',
    ...Object.fromEntries(
      operations.map((operation) => [operation, (argument: unknown) => call(operation, argument)]),
    ),
  }
  // The page gets this very object, so the protocol that arrives later shows up on it.
  Object.assign(window, { kiv: provider })

  window.addEventListener('message', ({ source, data }: MessageEvent) => {
    if (source !== window) return
    if (data?.lockhold === 'protocol') provider.protocol = data.protocol
    if (data?.lockhold !== 'answer') return
    // An operation without a result has neither value nor error, and resolves with undefined.
    if (data.error === undefined) calls[data.id]?.resolve(data.value)
    else calls[data.id]?.reject(new Error(data.error))
  })
}
