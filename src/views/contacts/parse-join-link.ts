export type JoinLink = { route: string } | { error: string }

const INVITE_LINK = /(?:https?|kiv):\/\/\S*(?:invite|join)\/\S+/

/**
 * Turns a pasted invite link into a route of this app, or returns the key of an error message. There may be
 * words around the link, as in the messages that "Share" writes.
 */
export function parseJoinLink(text: string): JoinLink {
  // Without spaces it is a bare link, which an e-mail may have broken into lines.
  const link = (text.includes(' ') && INVITE_LINK.exec(text)?.[0]) || text.trim()
  if (link.startsWith('kiv://')) {
    const [, target] = /^kiv:\/\/join\/([^?].*)$/s.exec(link) ?? []
    return target ? { route: `/join/${target}` } : { error: 'join_by_link.error_kiv_format' }
  }
  const address = /^https?:\/\//.test(link) ? link : `https://${link}`
  if (!URL.canParse(address)) return { error: 'join_by_link.error_url' }
  const { pathname, search } = new URL(address)
  const [, id] = /\/(?:invite|join)\/(.+)$/.exec(pathname) ?? []
  if (!id) return { error: 'join_by_link.error_path' }
  try {
    return { route: `/join/${decodeURIComponent(id)}${search}` }
  } catch {
    return { error: 'join_by_link.error_invalid' }
  }
}
