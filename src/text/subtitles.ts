import { decodeTextBytes } from './charset'

const TIME = /(\d{1,2}):(\d{1,2}):(\d{1,2})[,.](\d{1,3})/g
const LANGUAGE_SUFFIX =
  /[._-]([a-z]{2,3})(?:-([a-z]{2}))?\.(?:srt|vtt|sub|ass|ssa|wav|mp3|m4a|aac|ogg|opus|flac|mka)$/i

/** Converts a SubRip or WebVTT file to WebVTT text without styling markup. */
export function subtitlesToWebVtt(bytes: Uint8Array): string {
  const text = decodeTextBytes(bytes).replaceAll(/\r\n?/g, '\n').trimStart()
  if (text.startsWith('WEBVTT')) return cleanUp(text)
  const lines = text.split('\n').map((line) => cleanUp(withoutCoordinates(line)))
  return `WEBVTT\n\n${lines.join('\n').trimStart()}`
}

/** Guesses a track's language from the end of its file name: "Film.PT-br.srt" gives "pt-BR". */
export function trackLanguageFromFileName(name: string): string | undefined {
  const [, language, region] = LANGUAGE_SUFFIX.exec(name) ?? []
  return language && language.toLowerCase() + (region ? `-${region.toUpperCase()}` : '')
}

function withoutCoordinates(line: string): string {
  const start = line.includes('-->') ? line.search(/\sX1:/i) : -1
  return start < 0 ? line : line.slice(0, start).trimEnd()
}

/** Matches up to the end if markup is not closed, because backtracking takes quadratic time. */
const cleanUp = (text: string): string =>
  text
    .replaceAll(/\{[^}]*\}?/g, (group) => (group.endsWith('}') ? '' : group))
    .replaceAll(/<\/?font\b[^>]*>?/gi, (tag) => (tag.endsWith('>') ? '' : tag))
    .replaceAll(TIME, (_, hours: string, minutes: string, seconds: string, fraction: string) => {
      const clock = [hours, minutes, seconds].map((part) => part.padStart(2, '0'))
      return `${clock.join(':')}.${fraction.padEnd(3, '0')}`
    })
