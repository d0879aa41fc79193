/**
 * The HTML parser reopens these tags in every later paragraph while they are unclosed, so 10 KB of
 * crafted input could freeze the page for minutes.
 */
export const REOPENED_TAGS = 'b big code em font i nobr s small strike strong tt u'.split(' ')

/**
 * Tags that are renamed before parsing. A form is among them because it exposes its fields as
 * properties: a field named "nextSibling" would send a walk over the tree in a circle.
 */
const RENAMED_TAGS = new RegExp(`(</?)(${REOPENED_TAGS.join('|')}|form)(?=[\\s/>])`, 'gi')
const PREFIX = 'kiv-'

/**
 * The first letter of an event handler attribute. Chromium logs a policy violation for each handler,
 * even in an inert document. Written as a character reference, the letter reads the same in text but
 * makes an attribute's name meaningless.
 */
const HANDLER_START = /(?<=[\s"'/])o(?=n[a-z]+\s*=)/gi

const PIECE_CHARS = 1_000

/**
 * Creates a parser that reads untrusted HTML piece by piece into an inert document, where no script
 * runs and nothing is fetched. Read the resulting elements' names with `sourceTagName`.
 */
export function createGuardedHtmlParser(source: string) {
  const text = source
    .replace(RENAMED_TAGS, `$1${PREFIX}$2`)
    .replace(HANDLER_START, (letter) => `&#${letter.charCodeAt(0)};`)
  const page = document.implementation.createHTMLDocument()
  // Named images, frames and embedded objects shadow the document's properties once they are parsed.
  const [write, close] = [page.write.bind(page), page.close.bind(page)]
  let at = 0
  page.open()

  return {
    /** Parses for about `ms` milliseconds. Returns whether the end of the source was reached. */
    parseFor(ms: number): boolean {
      const deadline = performance.now() + ms
      for (; at < text.length && performance.now() < deadline; at += PIECE_CHARS) {
        write(text.slice(at, at + PIECE_CHARS))
      }
      return at >= text.length
    },

    /** Returns the body of what has been parsed so far. */
    finish(): HTMLElement {
      close()
      return Reflect.get(Document.prototype, 'body', page)
    },
  }
}

/** Returns the lower-case tag name that an element had before the guarded parser renamed it. */
export const sourceTagName = ({ localName }: Element): string =>
  localName.startsWith(PREFIX) ? localName.slice(PREFIX.length) : localName
