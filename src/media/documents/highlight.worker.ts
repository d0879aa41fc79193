/*
 * Highlights source code away from the page's thread. Each request imports and registers one
 * grammar, answers that it is loaded, then answers with the HTML or an error. The requesting side
 * starts its time limit at the first answer, so a slow download does not count against it.
 */
import highlighter from 'highlight.js/lib/core'
import type { LanguageFn } from 'highlight.js'
import type { CodeLanguage } from './document-kind'

/**
 * A grammar is fetched only when its language is asked for, and the `Record` type makes a language
 * without a loader fail type checking.
 */
const GRAMMARS: Record<CodeLanguage, () => Promise<{ default: LanguageFn }>> = {
  go: () => import('highlight.js/lib/languages/go'),
  typescript: () => import('highlight.js/lib/languages/typescript'),
  javascript: () => import('highlight.js/lib/languages/javascript'),
  python: () => import('highlight.js/lib/languages/python'),
  bash: () => import('highlight.js/lib/languages/bash'),
  java: () => import('highlight.js/lib/languages/java'),
  kotlin: () => import('highlight.js/lib/languages/kotlin'),
  swift: () => import('highlight.js/lib/languages/swift'),
  c: () => import('highlight.js/lib/languages/c'),
  cpp: () => import('highlight.js/lib/languages/cpp'),
  rust: () => import('highlight.js/lib/languages/rust'),
  ruby: () => import('highlight.js/lib/languages/ruby'),
  php: () => import('highlight.js/lib/languages/php'),
  sql: () => import('highlight.js/lib/languages/sql'),
  css: () => import('highlight.js/lib/languages/css'),
  scss: () => import('highlight.js/lib/languages/scss'),
  xml: () => import('highlight.js/lib/languages/xml'),
  json: () => import('highlight.js/lib/languages/json'),
  yaml: () => import('highlight.js/lib/languages/yaml'),
  ini: () => import('highlight.js/lib/languages/ini'),
  diff: () => import('highlight.js/lib/languages/diff'),
}

export interface HighlightRequest {
  text: string
  language: CodeLanguage
}

/**
 * The receiver tells the answers apart by which key is present, so an empty `html` still counts as
 * a result.
 */
export type HighlightAnswer = { isLoaded: true } | { html: string } | { error: string }

const answer = (message: HighlightAnswer): void => postMessage(message)

async function highlight({ text, language }: HighlightRequest): Promise<string> {
  const { default: grammar } = await GRAMMARS[language]()
  highlighter.registerLanguage(language, grammar)
  // This must go out before the next call, which blocks the worker until it ends.
  answer({ isLoaded: true })
  // Without `ignoreIllegals`, text that the grammar considers illegal would not be highlighted.
  return highlighter.highlight(text, { language, ignoreIllegals: true }).value
}

addEventListener('message', ({ data }: MessageEvent<HighlightRequest>) => {
  highlight(data).then(
    (html) => answer({ html }),
    (error: unknown) => answer({ error: String(error) }),
  )
})
