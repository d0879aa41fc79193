import type { MessageContext, MessageFunction, MessageResolver } from 'vue-i18n'

const compiled = new Map<string, MessageFunction<string>>()

/**
 * Finds a text and compiles it. The library's own compiler knows more than our texts use, and would
 * belong to what each visitor loads first.
 */
export const findMessage: MessageResolver = (table, key) => {
  // Safe: every table has texts by key.
  const text = (table as Record<string, string>)[key]
  if (typeof text !== 'string') return null
  const message = compiled.get(text) ?? compile(text)
  compiled.set(text, message)
  return message
}

/** A text can have `{name}` for a value, `{'@'}` for a literal, and `|` between plural forms. */
function compile(text: string): MessageFunction<string> {
  const forms = text.split('|').map((form) => form.trim().split(/\{([^}]*)\}/))
  return (context: MessageContext) => {
    // Each second part was in braces.
    const valueOf = (part: string, index: number) => {
      if (index % 2 === 0) return part
      if (part.startsWith("'")) return part.slice(1, -1)
      const value = context.named(part)
      return typeof value === 'string' || typeof value === 'number' ? String(value) : ''
    }
    const texts = forms.map((parts) => parts.map(valueOf).join(''))
    return texts.length > 1 ? context.plural(texts) : texts[0]!
  }
}
