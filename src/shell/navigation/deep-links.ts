const ADDRESS = /^([a-z][a-z\d+.-]*):\/*([^/].*)$/is

/**
 * Returns the app's route for an address that the system opened the app with: an invite link of any
 * host, or an address of the app's own scheme "kiv:".
 */
export function deepLinkRoute(address: string): string | undefined {
  const [, scheme = '', rest = ''] = ADDRESS.exec(address) ?? []
  switch (scheme.toLowerCase()) {
    case 'http':
    case 'https': {
      if (!URL.canParse(address)) return undefined
      const { pathname, search, hash } = new URL(address)
      return pathname + search + hash
    }
    case 'kiv':
      return `/${rest}`
    default:
      return undefined
  }
}
