/** Returns a list that receives the message of each toast the page shows from now on. */
export function watchToasts(): unknown[] {
  const messages: unknown[] = []
  const observer = new MutationObserver((changes) => {
    for (const node of changes.flatMap(({ addedNodes }) => [...addedNodes]))
      if (node.nodeName === 'ION-TOAST') messages.push((node as HTMLIonToastElement).message)
  })
  observer.observe(document, { childList: true, subtree: true })
  return messages
}
