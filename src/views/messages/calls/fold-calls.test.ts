/*
 * Checks how the scattered rows of a call (its offer, entries, exits and ends) are folded into one
 * row and a widget with the merged record. Small builders make these rows at a number of seconds
 * after `START`, by default for the call "c". A test that needs a second call, a wrong clock or a
 * second end copies the built rows and changes `cid`, `clockOffset` or `id`. Most expectations
 * compare row ids, fields of the record, or the moves of people written as short strings.
 */
import { describe, expect, test } from 'vitest'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { type CallRecord, callState, MAX_PARTICIPANTS } from '@/protocol/events/calls'
import { eventToMessage } from '@/protocol/events/event-to-message'
import { unreadDividerIndex } from '../rules/initial-position'
import { foldCallRows, peopleIn, withChatExits } from './fold-calls'

const START = Date.UTC(2026, 0, 5, 12)

interface Event {
  id: string
  by: string
  /** Seconds after the call began. */
  at: number
  /**
   * Goes over the defaults of the call record. Without it the row has no record at all, as a text
   * has none.
   */
  call?: Partial<CallRecord>
  type?: string
}

/**
 * The default `startedAt` of the call is the time of the row itself, so an entry at 3 claims a
 * start at 3 s, while an `end` names `START`. A test that relies on the start of a call has to
 * take this into account.
 */
function row({ id, by, at, call, type = 'call' }: Event): MessageRow {
  const startedAt = START + at * 1000
  return {
    id,
    chatId: 'tea',
    senderAvatarId: by,
    senderName: by,
    type,
    content: '',
    createdAt: new Date(startedAt),
    ts: startedAt,
    status: 'sent',
    ...(call && {
      call: {
        cid: 'c',
        chatId: 'tea',
        initiator: '',
        startedAt,
        media: 'audio',
        participants: [],
        ...call,
      },
    }),
  }
}

const offer = (at = 0) => row({ id: 'offer', by: 'anna', at, call: { initiator: 'anna' } })
/**
 * A spot is a person and a device, as in "anna#phone", and the part before the "#" becomes the
 * sender. A spot without "#" names the person only, which stands for an entry whose device is
 * unreadable.
 */
const enter = (spot: string, at: number) => {
  const by = spot.split('#')[0]!
  const call = { participants: [by], spots: [spot] }
  return row({ id: `in ${spot} ${at}`, by, at, type: 'call_participation', call })
}
/**
 * Builds on the entry of the same spot, so the row still lists the person among `participants`.
 * What makes it an exit is `leftSpots`, which names the device, and `leftDeliberately`, which
 * names the person.
 */
const exit = (spot: string, at: number) => {
  const entry = enter(spot, at)
  const call = { ...entry.call!, leftSpots: [spot], leftDeliberately: [entry.senderAvatarId] }
  return { ...entry, id: `out ${spot} ${at}`, call }
}
/**
 * The length equals the time of logging, as if people had talked from `START` until then. The id
 * is the same for each end, so a test with two of them has to rename one.
 */
const end = (by: string, at: number, participants: string[]) => {
  const times = { startedAt: START, durationSec: at, endedTs: START + at * 1000 }
  return row({ id: 'end', by, at, call: { ...times, participants } })
}
/**
 * Separates the length from the time of logging: `endLoggedAt(600, 'boris', 20)` is logged after
 * ten minutes and tells of 20 seconds of talk.
 */
const endLoggedAt = (at: number, by: string, durationSec: number) => {
  const row = end(by, at, [by, 'anna'])
  return { ...row, call: { ...row.call!, durationSec } }
}
/** The end that somebody logs who has reached nobody. */
const endWithoutTalk = (by: string, at: number) => endLoggedAt(at, by, 0)
const text = (at: number) => row({ id: `text ${at}`, by: 'anna', at, type: 'text' })

const idsOf = (rows: readonly MessageRow[]) => rows.map(({ id }) => id)
/**
 * Writes moves as "boris entered 3", with seconds after `START`, and leaves the number out if the
 * time of the move is unknown, as in "boris dropped".
 */
const movesOf = (rows: MessageRow[]) =>
  [...foldCallRows(rows).widgets.values()].flatMap(({ moves }) =>
    moves.map(({ did, kind, at }) =>
      [did, kind, ...(at === undefined ? [] : [(at - START) / 1000])].join(' '),
    ),
  )

/**
 * Boris moves from his phone to his laptop at 20 to 30 s without leaving the call. Several tests
 * cut this list by position: the first five rows end before the laptop's entry, and the last two
 * are the end and a text. A row added here shifts those cuts.
 */
const finished = [
  text(-1),
  offer(),
  enter('anna#phone', 1),
  enter('boris#phone', 3),
  text(10),
  enter('boris#laptop', 20),
  exit('boris#phone', 30),
  exit('boris#laptop', 40),
  exit('anna#phone', 41),
  end('anna', 41, ['anna', 'boris']),
  text(50),
]

test('shows a finished call once, where it ended, and a running one where it began', () => {
  const { rows, widgets, foldedRows } = foldCallRows(finished)
  expect(idsOf(rows)).toEqual(['text -1', 'text 10', 'end', 'text 50'])
  const { record } = widgets.get('end')!
  expect(record).toMatchObject({ initiator: 'anna', startedAt: START, durationSec: 41 })
  expect(record.participants).toEqual(['anna', 'boris'])
  // All rows of the call are kept under the shown one, which is itself among them: eleven rows
  // without the three texts.
  expect(foldedRows.get('end')).toHaveLength(8)
  expect(idsOf(foldCallRows(finished.slice(0, 5)).rows)).toEqual(['text -1', 'offer', 'text 10'])
})

test('shows the same of a call, and in the same place, whatever part of it is loaded', () => {
  // Anna's exit and the end have the same time, so the index replaces it to give each row a
  // distinct `ts`.
  const talk = finished.map((each, ts) => ({ ...each, ts }))
  const { rows, widgets } = foldCallRows(talk)
  for (let from = 0; from < talk.length; from++)
    for (let to = from + 1; to <= talk.length; to++) {
      const loaded = talk.slice(from, to)
      // The rows of the call outside the loaded part, newest first. They complete the widget but
      // must not appear in the list themselves.
      const beyond = talk.filter((each) => each.call && !loaded.includes(each)).reverse()
      const part = foldCallRows(loaded, beyond)
      expect(part.widgets).toEqual(widgets)
      // A part without the end shows no row for the call, although its widget is complete. The
      // first five rows give just the two texts, whereas the same rows without `beyond` show the
      // offer in the test above.
      expect(part.rows).toEqual(rows.filter(({ id }) => idsOf(loaded).includes(id)))
    }
})

test('knows what it can of a finished call whose first rows are not loaded', () => {
  const answered = finished.slice(5)
  const missed = [exit('anna#phone', 41), end('anna', 41, ['anna'])]
  const recordOf = (rows: MessageRow[]) => [...foldCallRows(rows).widgets.values()][0]!.record
  // The start can only come from the end here, as the entry at 20 s carries its own time. With two
  // participants and no offer, nothing tells who called.
  expect(recordOf(answered)).toMatchObject({ startedAt: START, initiator: '' })
  // Anna is the only participant, so she must have been the caller.
  expect(recordOf(missed)).toMatchObject({ startedAt: START, initiator: 'anna' })
})

// Each case adds rows after the end at 41 s and Clara's entry at 42 s. A later end counts only if
// it tells of talk between people: Clara's end at 50 s names nobody but her, so the length stays
// 41, and an end of zero seconds does not erase a longer one, whichever of them comes first.
test.each<[string, MessageRow[], number]>([
  [
    'somebody joined in that moment and talked',
    [exit('boris#phone', 89), end('clara', 90, ['clara'])],
    90,
  ],
  ['somebody joined in that moment and found nobody', [end('clara', 50, ['clara'])], 41],
  [
    'somebody joined in that moment, found nobody, and told the end first',
    [endWithoutTalk('clara', 43), end('anna', 44, ['anna', 'boris'])],
    44,
  ],
  [
    'somebody joined in that moment, found nobody, and told the end last',
    [
      end('anna', 41, ['anna', 'boris']),
      enter('dora#phone', 42),
      exit('boris#phone', 43),
      endWithoutTalk('dora', 44),
    ],
    41,
  ],
])('knows how long a call lasted if %s', (_, later, durationSec) => {
  // The ends would otherwise share their id with the one in `finished`.
  const ends = later.map((each) => ({ ...each, id: `${each.id} again` }))
  const rows = [...finished.slice(0, -1), enter('clara#phone', 42), ...ends]
  expect([...foldCallRows(rows).widgets.values()]).toMatchObject([{ record: { durationSec } }])
})

test('adds up the talk of a call that others went on with after its end was logged', () => {
  const later = endLoggedAt(90, 'clara', 30)
  // The second stretch of talk begins when Dora joins Clara at 60 s and lasts until 90 s. The
  // pause after 41 s belongs to neither stretch, so the sum is 71 and not 90.
  later.call!.startedAt = START + 60_000
  const again = [enter('clara#phone', 58), enter('dora#phone', 60), exit('dora#phone', 89)]
  const rows = [...finished.slice(0, -1), ...again, { ...later, id: 'end again' }]
  const [widget] = foldCallRows(rows).widgets.values()
  expect(widget!.record.durationSec).toBe(41 + 30)
})

test.each([
  ['at the moment when somebody answered', 0, 0],
  ['offline while others were talking', 300, 0],
  ['offline while others were talking, whose clocks are slow', 300, 200],
])('does not take ringing for talk if the caller gave up %s', (_, seconds, slow) => {
  // Anna is alone in the call for 35 seconds, so her end measures ringing. That length stands only
  // as long as no row shows that somebody answered.
  const unanswered = [offer(), enter('anna#phone', 0), end('anna', 35, ['anna'])]
  const answered = end('boris', 35 + seconds, ['boris', 'anna'])
  answered.call!.durationSec = seconds
  // A slow clock moves `createdAt` and `endedTs` back, and `clockOffset` tells by how much, in
  // microseconds. With 200 s, the end at 335 s claims to be from 135 s.
  const others = [enter('boris#phone', 35), { ...answered, id: 'end again' }].map((each) => ({
    ...each,
    clockOffset: -slow * 1e6,
    createdAt: new Date(each.createdAt.getTime() - slow * 1000),
    call: {
      ...each.call!,
      ...(each.call!.endedTs && { endedTs: each.call!.endedTs - slow * 1000 }),
    },
  }))
  const lengthOf = (rows: MessageRow[]) =>
    [...foldCallRows(rows).widgets.values()].map(({ record }) => record.durationSec)
  expect(lengthOf(unanswered)).toEqual([35])
  // Boris answers at 35 s, so the seconds before that no longer count: 300 is expected, not 335.
  expect(lengthOf([...unanswered, ...others])).toEqual([seconds])
})

test('does not know the length of a call whose end was encrypted for others', () => {
  const unread = { ...end('anna', 41, []), undecrypted: true } as const
  // An unreadable end has no participants and a length of zero, which must not pass for the real
  // length.
  unread.call!.durationSec = 0
  const isUnknown = (...entries: MessageRow[]) =>
    foldCallRows([offer(), ...entries, unread]).widgets.get('end')!.isEndUnknown
  // Two people had entered, so they talked for a time that nobody can tell. With Anna alone, as
  // below, there was no talk whose length could be missing.
  expect(isUnknown(enter('anna#phone', 1), enter('boris#phone', 3))).toBe(true)
  expect(isUnknown(enter('anna#phone', 1))).toBeUndefined()
})

test('leaves out a redial that was given up because others had gone on with the call', () => {
  const talk = [offer(), ...['anna', 'boris', 'clara'].map((did) => enter(`${did}#phone`, 3))]
  const redial = row({ id: 'redial', by: 'anna', at: 90, call: { cid: 'r', initiator: 'anna' } })
  const given = end('anna', 92, ['anna', 'boris'])
  // `end` builds a record of the call "c" that began at `START`, so the id, start and length of
  // the redial have to replace those.
  Object.assign(given.call!, { cid: 'r', startedAt: redial.call!.startedAt, durationSec: 0 })
  expect(idsOf(foldCallRows([...talk, redial, given]).rows)).toEqual(['offer'])
})

test('shows an attempt to restore a call only once somebody has answered it', () => {
  const redial = (each: MessageRow) => ({
    ...each,
    call: { ...each.call!, isRedial: true as const },
  })
  const rows = [redial(offer()), redial(enter('anna#phone', 1))]
  // Nobody but Anna was in it, so even its logged end brings up no row.
  expect(foldCallRows([...rows, redial(end('anna', 45, ['anna']))]).rows).toEqual([])
  // Boris's entry lacks the mark of a redial, and still makes the whole attempt visible.
  expect(idsOf(foldCallRows([...rows, enter('boris#phone', 3)]).rows)).toEqual(['offer'])
  // Somebody else calls meanwhile, and does not hear of the attempt.
  const call = { cid: 'd', initiator: 'clara' }
  const other = row({ id: 'other', by: 'clara', at: 2, call })
  expect(idsOf(foldCallRows([...rows, other]).rows)).toEqual(['other'])
})

test('knows who is restoring a call that was cut off, and not an earlier one whose end is missing', () => {
  const talkAt = (cid: string, start: number) =>
    [offer(start), enter('anna#phone', start + 1), enter('boris#phone', start + 3)].map((each) => ({
      ...each,
      id: `${cid} ${each.id}`,
      call: { ...each.call!, cid },
    }))
  // Both calls lack an end and have Anna in them, so only their times tell which one she is
  // restoring: "b" began 100 seconds before the attempt, "a" 900 seconds. The attempt has no
  // widget of its own, as nobody has answered it.
  const call = { cid: 'next', initiator: 'anna', isRedial: true as const }
  const attempt = row({ id: 'attempt', by: 'anna', at: 900, call })
  const { widgets } = foldCallRows([...talkAt('a', 0), ...talkAt('b', 800), attempt])
  expect([...widgets.values()].map(({ cid, restored }) => [cid, restored])).toEqual([
    ['a', undefined],
    ['b', { by: 'anna', until: START + 960_000 }],
  ])
})

test('tells when people called and joined by the relay’s clock', () => {
  // An offset of 3600e6 microseconds is one hour. Anna's offer, stamped 3600, was thus made at 0,
  // and Vera's entry, stamped 3605, at 5, which puts it after Boris's entry at 3 by a correct
  // clock.
  const fast = (row: MessageRow) => ({ ...row, clockOffset: 3600e6 })
  const rows = [fast(offer(3600)), enter('boris#phone', 3), fast(enter('vera#phone', 3605))]
  expect([...foldCallRows(rows).widgets.values()]).toMatchObject([{ clockOffset: 3600e6 }])
  expect(movesOf(rows)).toEqual(['boris entered 3', 'vera entered 5'])
})

// A departure names the person as the sender of the row, but a removal names them in
// `technicalData`, since somebody else can be its sender.
test.each<[string, Partial<MessageRow>]>([
  ['left', { type: 'leave', senderAvatarId: 'anna' }],
  ['was removed', { type: 'participant_removed', technicalData: { participantDid: 'anna' } }],
])('ends a call whose only participant %s', (_, exit) => {
  const rows = [offer(), enter('anna#phone', 1), { ...text(9), ...exit }]
  const stateOf = (shown: readonly MessageRow[]) =>
    [...foldCallRows(shown).widgets.values()].map(({ record }) => callState(record, START))
  expect(stateOf(rows)).toEqual(['missed'])
  // Boris is still in the call, so Anna's exit from the chat does not end it.
  expect(stateOf([...rows, enter('boris#phone', 3)])).toEqual(['ongoing'])
  // The exit was from an earlier stay in the chat.
  expect(stateOf([{ ...rows[2]!, createdAt: new Date(START - 1) }, offer()])).toEqual(['ongoing'])
})

test('leaves out how long a call rang if it ends since its members leave the chat', () => {
  const leave = (by: string, at: number) => row({ id: `${by} left`, by, at, type: 'leave' })
  const entries = [enter('anna#phone', 0), enter('boris#phone', 20)]
  const rows = [offer(), ...entries, leave('boris', 50), leave('anna', 60)]
  const [widget] = foldCallRows(rows).widgets.values()
  // No end is logged here. The talk runs from Boris's entry at 20 s to the last exit from the chat
  // at 60 s, which makes 40.
  expect(widget!.record.durationSec).toBe(40)
})

test.each([0, 1800])(
  'leaves out a call that was given up for one of the same moment (its caller’s clock is %i s fast)',
  (fast) => {
    // Moves the row to the call "b" and shifts its times as a fast clock would, with the offset in
    // microseconds. The result must be the same as with a correct clock.
    const ofBoris = (each: MessageRow) => ({
      ...each,
      clockOffset: fast * 1e6,
      createdAt: new Date(each.createdAt.getTime() + fast * 1000),
      call: { ...each.call!, cid: 'b', startedAt: each.call!.startedAt + fast * 1000 },
    })
    const other = row({ id: 'counter', by: 'boris', at: 1, call: { initiator: 'boris' } })
    const ended = end('boris', 1, ['boris', 'anna'])
    const given = { ...ended, id: 'given up', call: { ...ended.call!, durationSec: 0 } }
    const rows = [...finished, ofBoris(other), ofBoris(given)]
    expect(idsOf(foldCallRows(rows).rows)).toEqual(idsOf(foldCallRows(finished).rows))
    // Without the other call there is nothing to give way to, so the same call is shown.
    expect(idsOf(foldCallRows(rows.slice(-2)).rows)).toEqual(['given up'])
    // The caller has entered the other call, whose offer has not arrived yet.
    const own = ofBoris(other)
    // The ids are swapped here: Boris's own offer belongs to "c", and "b" is the call that he has
    // entered. That entry is all that is known of "b", and it is enough to hide his offer.
    const early = [{ ...own, call: { ...own.call, cid: 'c' } }, ofBoris(enter('boris#phone', 2))]
    expect(idsOf(foldCallRows(early).rows)).toEqual(['in boris#phone 2'])
  },
)

test('leaves out a call that others had answered before all of them went to another one', () => {
  const ofBoris = (each: MessageRow) => ({ ...each, call: { ...each.call!, cid: 'b' } })
  const counter = row({ id: 'counter', by: 'boris', at: 1, call: { initiator: 'boris' } })
  const given = end('clara', 4, ['boris', 'clara', 'anna'])
  given.call!.durationSec = 0
  const ofOther = [counter, enter('boris#phone', 1), enter('clara#phone', 2), given].map(ofBoris)
  const moved = [enter('boris#laptop', 3), enter('clara#laptop', 4)]
  // Boris and Clara have entered "c" on their laptops, so nobody is left in "b". Without these
  // entries, as below, nothing tells that "b" was given up for "c", and both calls are shown.
  expect(idsOf(foldCallRows([offer(), ...ofOther, ...moved]).rows)).toEqual(['offer'])
  expect(idsOf(foldCallRows([offer(), ...ofOther]).rows)).toEqual(['offer', 'end'])
})

test('shows a short call that somebody had joined from another one of the same moment', () => {
  const ofBoris = (each: MessageRow) => ({ ...each, call: { ...each.call!, cid: 'b' } })
  const counter = row({ id: 'counter', by: 'boris', at: 1, call: { initiator: 'boris' } })
  const given = { ...endLoggedAt(2, 'boris', 0), id: 'given up' }
  const ofOther = [counter, enter('boris#phone', 1), given].map(ofBoris)
  const short = [
    offer(),
    enter('anna#phone', 0),
    enter('boris#phone', 2),
    endLoggedAt(3, 'boris', 0),
  ]
  // Both ends tell of zero seconds, so the length cannot decide. Boris went from "b" to "c" at 2
  // s, hence "b" is the one left out.
  expect(idsOf(foldCallRows([...ofOther, ...short]).rows)).toEqual(['end'])
})

test('shows a missed call whose caller called again before its end was logged', () => {
  const missed = end('anna', 0, ['anna'])
  // The end is logged an hour after the start, so by this time the missed call would seem to
  // overlap the one that began after ten minutes. It must not be left out as if it had been given
  // up for that one.
  missed.call!.endedTs = START + 3_600_000
  const again = [offer(), enter('anna#laptop', 600), enter('boris#phone', 605)].map((each) => ({
    ...each,
    id: `${each.id} again`,
    call: { ...each.call!, cid: 'b', startedAt: START + 600_000 },
  }))
  expect(idsOf(foldCallRows([offer(), ...again, missed]).rows)).toContain('end')
})

// The counter call "b" begins one second after "c", which still counts as the same moment. If
// nobody talks in either, "b" wins by its id, but people talking in "c" outweigh that. An end with
// Anna alone makes "c" a missed call, which is shown beside the other.
test.each<[string, MessageRow[], string[]]>([
  ['the one with the smaller id', [], ['counter']],
  ['the one in which people talk', [enter('anna#phone', 2), enter('clara#phone', 3)], ['offer']],
  ['both if one was not answered', [end('anna', 9, ['anna'])], ['counter', 'end']],
])('shows of two calls that began at the same moment %s', (_, more, shown) => {
  const call = { cid: 'b', initiator: 'boris' }
  const counter = row({ id: 'counter', by: 'boris', at: 1, call })
  expect(idsOf(foldCallRows([offer(), counter, ...more]).rows)).toEqual(shown)
})

test('counts somebody as being in a call who has come back to it on the same device', () => {
  const moves = [enter('boris#laptop', 5), exit('boris#phone', 6)]
  const back = [enter('boris#phone', 8), exit('boris#laptop', 9)]
  const peopleAfter = (rows: MessageRow[]) =>
    [...foldCallRows([...finished.slice(0, 4), ...rows]).widgets.values()].map(({ record }) => [
      ...peopleIn(record),
    ])
  // Boris's phone left at 6 s and entered again at 8 s, so the earlier exit must not cancel the
  // later entry. Only the exit at 10 s takes him out.
  expect(peopleAfter([...moves, ...back])).toEqual([['anna', 'boris']])
  expect(peopleAfter([...moves, ...back, exit('boris#phone', 10)])).toEqual([['anna']])
})

test('tells a redial of a call that was cut off from a new call', () => {
  const talk = finished.filter(({ id }) => !id.startsWith('out'))
  // Starts a call at `at` and adds the end of the first one, logged at `endedAt`. The exits are
  // filtered out above, as people who are cut off do not log any.
  const redialledAt = (at: number, endedAt: number, durationSec = endedAt) => {
    const ended = end('anna', endedAt, ['anna', 'boris'])
    ended.call!.durationSec = durationSec
    const call = row({ id: 'next', by: 'anna', at, call: { cid: 'next', initiator: 'anna' } })
    return foldCallRows([...talk.slice(0, -2), call, ended]).widgets.get('next')?.redialled
  }
  // By its end, the first call went on until 600 s, so the one at 50 s falls into it and is a
  // redial. An end at 41 s precedes the new call.
  expect(redialledAt(50, 600)).toEqual(['anna', 'boris'])
  expect(redialledAt(50, 41)).toBeUndefined()
  // All had closed the app, and told the end only after one of them had called again.
  expect(redialledAt(3600, 3700, 41)).toBeUndefined()

  // The attempts to restore a call last ten minutes, and then its end is logged.
  const later = row({ id: 'next', by: 'anna', at: 50, call: { cid: 'next', initiator: 'anna' } })
  const { widgets } = foldCallRows([...talk.slice(0, -2), later])
  // 650 s is ten minutes after the new call at 50 s.
  expect(widgets.get('next')?.redialledUntil).toBe(START + 650_000)
})

test.each<[string, MessageRow[], true | undefined]>([
  ['one of two', [], true],
  ['one of two, who then came back', [enter('boris#phone', 70)], undefined],
  ['one of three', [enter('clara#phone', 5)], undefined],
])('knows that a call is over once %s has started another one', (_, more, isEndUnknown) => {
  const call = { cid: 'next', initiator: 'boris' }
  const next = row({ id: 'next', by: 'boris', at: 60, call })
  const talk = [offer(), enter('anna#phone', 1), enter('boris#phone', 3)]
  const { widgets } = foldCallRows([...talk, next, ...more])
  // Once Boris is gone, Anna has nobody to talk to, so the first call is over although no end
  // tells when. A third person or Boris's return keeps it going. The second value belongs to his
  // new call.
  expect([...widgets.values()].map((widget) => widget.isEndUnknown)).toEqual([
    isEndUnknown,
    undefined,
  ])
})

describe('lists as moves', () => {
  // The initiator's first entry is no move, but a later return is. A person leaves with their last
  // device: Boris's phone exits at 30 s, yet he left at 40 s. If the entries do not name devices,
  // they are counted, so two entries need two exits, and Boris leaves at 32 s, not at 30 s.
  // Whoever has neither an exit nor a part in logging the end in time is listed as dropped,
  // without a time.
  test.each<[string, MessageRow[], string[]]>([
    [
      'a person with two devices once, and not how the call began',
      finished,
      ['boris entered 3', 'boris left 40', 'anna left 41'],
    ],
    [
      'the return of the initiator',
      [offer(), enter('anna#phone', 1), exit('anna#phone', 2), enter('anna#laptop', 9)],
      ['anna left 2', 'anna entered 9'],
    ],
    [
      'a refusal',
      [offer(), row({ id: 'no', by: 'boris', at: 4, call: { rejectedBy: ['boris'] } })],
      ['boris declined 4'],
    ],
    [
      'who dropped out, unlike who was there to log the end',
      [
        offer(),
        ...['anna', 'boris', 'clara'].map((did, at) => enter(`${did}#phone`, at)),
        exit('clara#phone', 30),
        end('anna', 31, ['anna', 'boris', 'clara']),
      ],
      ['boris entered 1', 'clara entered 2', 'clara left 30', 'boris dropped'],
    ],
    [
      'who closed the app during the call, and logged its end only ten minutes later',
      [
        offer(),
        enter('anna#phone', 1),
        enter('boris#phone', 2),
        end('anna', 31, ['anna', 'boris']),
        endLoggedAt(600, 'boris', 20),
      ],
      ['boris entered 2', 'boris dropped'],
    ],
    [
      'a person with two devices once, although it is unreadable which device each entry names',
      [
        offer(),
        ...['anna', 'anna', 'boris', 'boris'].map((did, at) => enter(did, at)),
        ...['boris', 'anna', 'boris', 'anna'].map((did, at) => exit(did, 30 + at)),
      ],
      ['boris entered 2', 'boris left 32', 'anna left 33'],
    ],
    ['an exit whose entry is not loaded', [exit('boris#phone', 30)], ['boris left 30']],
  ])('%s', (_, rows, moves) => expect(movesOf(rows)).toEqual(moves))
})

test('tells when somebody left the call who left the chat meanwhile, but not if they dropped out before', () => {
  const people = ['anna', 'boris', 'clara', 'dora']
  const entries = people.map((did, at) => enter(`${did}#phone`, at))
  const rows = [offer(), ...entries, exit('dora#phone', 30), end('dora', 30, people)]
  const [widget] = foldCallRows(rows).widgets.values()
  const leftAt = (did: string, at: number) => ({ did, to: new Date(START + at * 1000) })
  // Boris's first period ended before the call and Clara's ended after it, so neither tells of an
  // exit during the call. Anna's has no end, as she is still in the chat.
  const periods = [leftAt('boris', -60), leftAt('boris', 20), leftAt('clara', 40), { did: 'anna' }]
  const times = { startedAt: START, endedAt: START + 30_000 }
  // The first three moves are the entries of Boris, Clara and Dora. Boris's exit at 20 s replaces
  // his drop-out and is sorted in before Dora's.
  expect(withChatExits(widget!.moves, periods, times).slice(3)).toEqual([
    { did: 'boris', kind: 'left', at: START + 20_000 },
    { did: 'dora', kind: 'left', at: START + 30_000 },
    { did: 'anna', kind: 'dropped' },
    { did: 'clara', kind: 'dropped' },
  ])
})

test('does not announce a call as new again whose end is logged long after it', () => {
  const isNewAfter = (readAt: number, endedAt: number) => {
    const talk = [offer(), enter('anna#phone', 1), enter('boris#phone', 2)]
    const rows = [...talk, endLoggedAt(endedAt, 'boris', 20)].map((each) => {
      // In microseconds, the unit of `mark` below, unlike the milliseconds that `row` sets.
      const ts = each.createdAt.getTime() * 1000
      return { ...each, ts }
    })
    const mark = (START + readAt * 1000) * 1000
    return unreadDividerIndex(foldCallRows(rows).rows, mark, new Set(['clara'])) === 0
  }
  // The talk of 20 seconds ended at 22 s. Somebody who read up to 10 s finds the call new if its
  // end is logged right then, but not if it is logged at 600 s. Somebody who has read nothing of
  // the call finds it new in either case.
  expect([isNewAfter(10, 22), isNewAfter(10, 600), isNewAfter(-1, 600)]).toEqual([
    true,
    false,
    true,
  ])
})

test('keeps rows and widgets that did not change, and rows that are no calls', () => {
  const before = foldCallRows(finished)
  // The previous result is passed in so that unchanged objects can be reused. The checks below use
  // identity, as equal copies would not be enough.
  const after = foldCallRows([...finished, text(60)], [], before)
  expect(after.rows.slice(0, -1).every((each, at) => each === before.rows[at])).toBe(true)
  expect(after.widgets.get('end')).toBe(before.widgets.get('end'))

  // The second row has the type of a call but no record, so there is nothing to fold, and the very
  // same array must come back.
  const plain = [text(1), row({ id: 'odd', by: 'anna', at: 2 })]
  expect(foldCallRows(plain).rows).toBe(plain)
})

test('lists a limited number of people, however many the events name', () => {
  const end = (id: number) => {
    // The names contain the id of the end, so the two lists do not overlap. Merging them could
    // exceed the limit even if each had been cut before, which is why the folded rows are checked
    // as well.
    const ps = Array.from({ length: 5000 }, (_, at) => `invented ${id} ${at}`)
    const event = { T: 'CE', S: 'mallory', cid: 'c', st: START, dur: 60, ps }
    return eventToMessage(event, null, {
      id: `end ${id}`,
      c: 'tea',
      ts: (START + id) * 1000,
      e: '',
    })!
  }
  const rows = [end(1), end(2)]
  for (const { call } of [...rows, ...foldCallRows(rows).rows])
    expect(call!.participants).toHaveLength(MAX_PARTICIPANTS)

  const entry = { T: 'CN', S: 'mallory', cid: 'c', D: 'x'.repeat(100_000) }
  const { call } = eventToMessage(entry, null, { id: 'in', c: 'tea', ts: START * 1000, e: '' })!
  // The text of 100,000 characters must not end up in the spot, which then names the person
  // without a device.
  expect(call!.spots).toEqual(['mallory'])
})
