const PEM_BEGIN = /-----BEGIN [A-Z ]+-----/
const PEM_END = /-----END [A-Z ]+-----/
// Matches a private key without PEM markers, by the fixed base64 prefix of a PKCS#8 P-256 key.
const BARE_KEY = /MIGHAgEAMBMGByqGSM49AgEG[\w+/=-]*/g
const SECRET_PARAMETER = /([?&](?:enc|key|pkey|code|metaKey|poolKey|it)=)[^&#\s"'<>]*/g

/** Redacts private keys, URL fragments and access codes from log text that others may read. */
export function redactLogText(text: string): string {
  return withoutFragments(withoutKeys(text)).replace(SECRET_PARAMETER, '$1…')
}

function withoutKeys(text: string): string {
  const [before = '', ...blocks] = text.split(PEM_BEGIN)
  const rest = blocks.map((block) => {
    const end = PEM_END.exec(block)
    // A block with no end marker may be a truncated key, so all of it is hidden.
    return `[ключ PEM скрыт]${end ? block.slice(end.index + end[0].length) : ''}`
  })
  return (before + rest.join('')).replace(BARE_KEY, '[ключ скрыт]')
}

const withoutFragments = (text: string): string =>
  text.replace(/[^\s"'<>]+/g, (word) => {
    const link = word.search(/(?:https?|kiv):/)
    const fragment = link < 0 ? -1 : word.indexOf('#', link)
    return fragment < 0 ? word : `${word.slice(0, fragment)}#…`
  })
