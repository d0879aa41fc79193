// Runs beside the page, and passes messages between it and the extension's worker.
{
  const ask = async (operation: string, argument?: unknown) =>
    (await chrome.runtime.sendMessage({ operation, argument })) as {
      value?: unknown
      error?: string
    }
  const post = (message: object) => window.postMessage(message, location.origin)

  window.addEventListener('message', ({ source, data }: MessageEvent) => {
    // Drops messages from other windows and frames, and also the answers posted below, which
    // arrive here too.
    if (source !== window || data?.lockhold !== 'request') return
    const { id, operation, argument } = data
    // The id returns unchanged, so that the page can match the answer to its call.
    ask(operation, argument).then(
      (answer) => post({ lockhold: 'answer', id, ...answer }),
      (error: unknown) => post({ lockhold: 'answer', id, error: String(error) }),
    )
  })

  // Sent unasked, because the page cannot wait for a plain property.
  void ask('protocol').then(({ value }) => post({ lockhold: 'protocol', protocol: value }))
}
