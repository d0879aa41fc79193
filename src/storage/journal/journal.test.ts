import { afterEach, expect, test, vi } from 'vitest'
import { currentPageJournal, installPageJournal, pageLogFileName } from './journal'
import { journalMessage } from './journal-message'
import { redactLogText } from './redact'
import { readPageJournalSlice, writeJournalLines } from './ring'

const KEY = `-----BEGIN PRIVATE KEY-----\n${'MIGHSECRET'.repeat(60)}\n-----END PRIVATE KEY-----`

test.each([
  [`a ${KEY} b`, 'a [ключ PEM скрыт] b'],
  [KEY.slice(0, 400), '[ключ PEM скрыт]'],
  ['key=MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0waw==, next', 'key=[ключ скрыт], next'],
  [
    'see https://kiv.chat/join/x#secret?key=1 "kiv://join/y#z"',
    'see https://kiv.chat/join/x#… "kiv://join/y#…"',
  ],
  ['https://a/?pkey=abc&it=seat&page=2#f', 'https://a/?pkey=…&it=…&page=2#…'],
  ['issue #5, /path?unit=3', 'issue #5, /path?unit=3'],
])('redacts private keys and link secrets (case %#)', (text, shown) => {
  expect(redactLogText(text)).toBe(shown)
})

test('formats logged values as short, bounded text', () => {
  const circle: Record<string, unknown> = { name: 'x' }
  circle['self'] = circle
  expect(journalMessage(['a\nb', 1, null, undefined, 5n, () => {}])).toBe(
    'a ⏎ b 1 null undefined 5 [функция без имени]',
  )
  expect(journalMessage([circle])).toBe('{"name":"x","self":"[петля]"}')
  expect(journalMessage([{ a: { b: { c: { d: 1 }, list: [1] } } }])).toBe(
    '{"a":{"b":{"c":"[объект]","list":"[массив 1]"}}}',
  )
  expect(journalMessage([{ bytes: new Uint8Array(3), blob: new Blob(['ab']), big: 2n }])).toBe(
    '{"bytes":"[байты 3]","blob":"[блоб 2]","big":"2n"}',
  )
  expect(journalMessage([Array.from({ length: 25 }, () => 0)])).toMatch(/0,"…ещё 5"\]$/)
  expect(journalMessage([{ text: 'x'.repeat(400) }])).toBe(`{"text":"${'x'.repeat(300)}…(400)"}`)
  expect(journalMessage(['x'.repeat(3000)])).toBe(`${'x'.repeat(2000)}…(3000)`)
  expect(journalMessage([new TypeError('bad')])).toMatch(/^TypeError: bad @ at .* \| at /)
})

test('redacts a key inside an object before truncating it', () => {
  expect(journalMessage([{ row: { privateKey: KEY } }])).toBe(
    '{"row":{"privateKey":"[ключ PEM скрыт]"}}',
  )
})

test('drops the oldest lines to stay within the size limit', async () => {
  const line = (ts: number) => ({ ts, text: `line ${ts}`, bytes: 100 })
  const upTo = (count: number, from = 0) => Array.from({ length: count }, (_, n) => line(from + n))
  await writeJournalLines(upTo(10), 1000)
  expect(await readPageJournalSlice(0)).toMatchObject({ bytes: 1000, lines: 10, first: 0 })
  await writeJournalLines(upTo(1, 10), 1000)
  expect(await readPageJournalSlice(0)).toMatchObject({ bytes: 900, lines: 9, first: 2 })
  expect(await readPageJournalSlice(9)).toEqual({
    text: 'line 9\nline 10\n',
    bytes: 200,
    lines: 2,
    first: 9,
  })
  expect(await readPageJournalSlice(99)).toEqual({ text: '', bytes: 0, lines: 0, first: 0 })
})

afterEach(() => currentPageJournal()?.uninstall())

function openPage(loadNumber = 1) {
  const said: unknown[][] = []
  const say = (...values: unknown[]) => void said.push(values)
  const console = { debug: say, log: say, info: say, warn: say, error: say }
  const window = new EventTarget()
  const document = Object.assign(new EventTarget(), { visibilityState: 'visible' })
  const timers: (() => void)[] = []
  const page = { console, window, document, timers, said, say }
  const journal = installPageJournal({
    ...page,
    version: '1.2',
    loadNumber: () => loadNumber,
    now: () => Date.UTC(2030, 0, loadNumber),
    setTimer: (run) => timers.push(run),
    clearTimer: () => timers.splice(0),
  })
  return { ...page, journal }
}

test('combines the lines of several page loads into one log', async () => {
  const first = openPage(3)
  first.console.warn('[Chat] lost', { id: 7 })
  first.window.dispatchEvent(Object.assign(new Event('pagehide'), { persisted: false }))
  first.journal.uninstall()
  expect(first.console.warn).toBe(first.say)

  const second = openPage(4)
  expect(installPageJournal({ ...second, loadNumber: () => 9 })).toBe(second.journal)
  second.journal.note('hello')
  const event = { error: undefined, message: 'broke', filename: 'a.js', lineno: 3 }
  second.window.dispatchEvent(Object.assign(new Event('error'), event))
  const { text, lines } = await second.journal.slice(Date.UTC(2030, 0, 3))
  expect(lines).toBe(6)
  expect(text).toBe(
    [
      '2030-01-03T00:00:00.000Z #3 info [Страница] загрузка №3: переход неизвестен, версия 1.2',
      '2030-01-03T00:00:00.000Z #3 warn [Chat] lost {"id":7}',
      '2030-01-03T00:00:00.000Z #3 info [Страница] уход: persisted=false',
      '2030-01-04T00:00:00.000Z #4 info [Страница] загрузка №4: переход неизвестен, версия 1.2',
      '2030-01-04T00:00:00.000Z #4 note hello',
      '2030-01-04T00:00:00.000Z #4 error [Страница] ошибка без обработчика: broke a.js:3',
      '',
    ].join('\n'),
  )
})

test('tolerates values that log or throw while being formatted', () => {
  const { console, said } = openPage()
  const loud = {
    get value() {
      console.log('read', loud)
      return 1
    },
  }
  console.log(loud)
  const { proxy, revoke } = Proxy.revocable({}, {})
  revoke()
  console.error(proxy)
  expect(said).toHaveLength(3)
})

test('keeps lines queued while writing fails, and warns only once', async () => {
  const { console, journal, said, timers } = openPage()
  const open = vi.spyOn(indexedDB, 'open').mockImplementation(() => {
    throw new Error('no room')
  })
  console.log('one')
  await journal.flush()
  console.log('two')
  await journal.flush()
  expect(said.map(([text]) => text)).toEqual([
    'one',
    '[Журнал страницы] запись в кольцо не прошла:',
    'two',
  ])
  open.mockRestore()
  console.log('three')
  expect(timers).toHaveLength(1)
  const { text } = await journal.slice(Date.UTC(2030, 0, 1))
  expect(text).toMatch(/загрузка №1.*\n.* one\n.* two\n.* three\n/)
})

test('names the log file after its date and time range', () => {
  const at = (hour: number) => new Date(2030, 0, 5, hour, 7).getTime()
  expect(pageLogFileName(at(9), at(18))).toBe('kiv-page-20300105-0907-1807.log')
})
