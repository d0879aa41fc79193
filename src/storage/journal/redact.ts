const PEM_BEGIN = /-----BEGIN [A-Z ]+-----/
const PEM_END = /-----END [A-Z ]+-----/
// How every private key of this app begins when it stands bare: PKCS#8 of a P-256 key in base64.
const BARE_KEY = /MIGHAgEAMBMGByqGSM49AgEG[\w+/=-]*/g
const SECRET_PARAMETER = /([?&](?:enc|key|pkey|code|metaKey|poolKey|it)=)[^&#\s"'<>]*/g

/** Takes private keys, link fragments and access codes out of a text that others may read. */
export function redactLogText(text: string): string {
  return withoutFragments(withoutKeys(text)).replace(SECRET_PARAMETER, '$1…')
}

function withoutKeys(text: string): string {
  const [before = '', ...blocks] = text.split(PEM_BEGIN)
  const rest = blocks.map((block) => {
    const end = PEM_END.exec(block)
    // Without its end marker a block may still be the head of a key.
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
