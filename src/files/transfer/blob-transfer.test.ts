/*
 * These tests run downloads between simulated members who exchange frames such as requests, claims
 * and chunks. A `Swarm` is made for a file of a given number of chunks, and `join` adds a member
 * with the hashes it already holds. `fetch` downloads the file and resolves to the time taken and
 * the error, if there was one, so failures are compared as values. Two hooks disturb the traffic:
 * `deliveries` returns the delays at which a frame arrives, where an empty list loses it, and
 * `rewrite` replaces what one member sends. Times are those of the fake clock, so a wait of a
 * minute costs no real minute.
 */
import { describe, expect, test, vi } from 'vitest'
import { FILE_ID, type Member, Swarm } from '@test/support/files/swarm'
import { sleep } from '@/base/sleep'
import type { BlobFrame } from '@/protocol/events/blob-frames'
import { DiskFullError } from '@/storage/chunk-store'

// Web Crypto resolves from another thread, which a fake clock would not wait for.
vi.mock('../chunks/hashes', async () => {
  // Vitest moves this mock above the imports, so the factory loads its helper itself. The
  // replacement hashes synchronously and needs no other thread.
  const { sha256HexOfBytes } = await import('@/protocol/events/envelope')
  return { sha256HexOf: async (bytes: Uint8Array) => sha256HexOfBytes(bytes) }
})

/**
 * Moves the fake clock on, and lets promises settle between the timers.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

describe('among honest members', () => {
  test('two holders share a download, and each chunk travels once', async () => {
    const swarm = new Swarm(200)
    swarm.join('anna', swarm.hashes)
    swarm.join('clara', swarm.hashes)
    swarm.join('empty-handed')
    const boris = swarm.join('boris')
    const counts: number[] = []

    const { error } = await boris.fetch({ onProgress: (received) => counts.push(received) })

    expect(error).toBeUndefined()
    // Progress starts with a report of 0 and then grows by one per chunk, which makes 201 reports
    // for 200 chunks.
    expect(counts).toEqual([...Array(201).keys()])
    expect(swarm.sent('chunk')).toHaveLength(200)
    // A precision of -1.5 allows a difference of just under 16 (half of 10 to the power 1.5), so
    // anna may send from 85 to 115 chunks.
    expect(swarm.sent('chunk', 'anna').length).toBeCloseTo(100, -1.5)
    expect(swarm.frames.at(-1)).toMatchObject({ kind: 'complete' })
  })

  test('three members who fetch a file at once get all chunks from about one copy', async () => {
    const swarm = new Swarm(100)
    swarm.join('anna', swarm.hashes)
    const members = ['boris', 'clara', 'dora'].map((did) => swarm.join(did))
    const outcomes = await Promise.all(members.map((member) => member.fetch()))
    expect(outcomes.map(({ error }) => error)).toEqual([undefined, undefined, undefined])
    // Three separate copies would take 300 chunk frames. The bound leaves room for a few repeats.
    expect(swarm.sent('chunk').length).toBeLessThan(110)
  })

  test('combines partial holders, and never asks for a stored chunk', async () => {
    const swarm = new Swarm(60)
    const stored = swarm.hashes.slice(0, 20)
    swarm.join('anna', swarm.hashes.slice(0, 40))
    swarm.join('clara', swarm.hashes.slice(40))
    const boris = swarm.join('boris', stored)

    const fetched = boris.fetch()
    // Giving priority to chunks that are already stored must not put them into a request.
    boris.transfer.prioritize(FILE_ID, stored)
    await fetched

    expect(boris.chunks.size).toBe(60)
    // Both kinds of frame list the wanted hashes in `need`, so both have to be searched.
    const asked = [...swarm.sent('request'), ...swarm.sent('beacon')].flatMap(({ need }) => need)
    expect(asked.filter((hash) => stored.includes(hash))).toEqual([])
  })

  test('sends nothing for a file that is held, or cancelled before the first request', async () => {
    const swarm = new Swarm(3)
    expect(await swarm.join('anna', swarm.hashes).fetch()).toEqual({ ms: 0 })
    const boris = swarm.join('boris')
    const fetched = boris.fetch()
    // This runs in the same turn as the start of the download, before a frame has gone out.
    boris.transfer.cancelDownload(FILE_ID)
    expect((await fetched).error).toMatchObject({ code: 'cancelled' })
    expect(swarm.frames).toEqual([])
  })

  test('two downloads of one file share a transfer, and cancelling stops both and the sender', async () => {
    const swarm = new Swarm(100)
    const onServed = vi.fn()
    swarm.join('anna', swarm.hashes, { onServed })
    const boris = swarm.join('boris')
    // The error is caught at once and becomes the value, so that it can be compared by identity
    // with the one from the second download.
    const first = boris.transfer.startDownload(FILE_ID, swarm.hashes).catch((error) => error)
    const second = await boris.fetch({
      onProgress: (received) => received === 3 && boris.transfer.cancelDownload(FILE_ID),
    })
    // Gives the sender time to go on if it had missed the cancel. The chunk count below would then
    // exceed its bound.
    await pass(5000)

    expect(second.error).toBe(await first)
    expect(swarm.sent('request')).toHaveLength(1)
    expect(swarm.sent('chunk').length).toBeLessThan(6)
    expect(boris.chunks.size).toBe(3)
    const sent = new Set(swarm.sent('chunk').map(({ hash }) => hash))
    // The sender reports once, with the set of hashes it sent, although the download was not
    // completed.
    expect(onServed.mock.calls).toEqual([[FILE_ID, sent]])
  })

  test('a prioritized chunk overtakes the rest, even if a member without it answers first', async () => {
    const swarm = new Swarm(200)
    swarm.join('empty-handed')
    swarm.join('anna', swarm.hashes)
    // Frames from anna take 50 ms and others arrive at once, so the denial of the member without
    // chunks comes first.
    swarm.deliveries = ({ sender }) => [sender.did === 'anna' ? 50 : 0]
    const { transfer, chunks, fetch } = swarm.join('boris')
    const heldAtArrival: number[] = []
    const read = async (index: number) => {
      const wanted = [swarm.hashes[index]!]
      transfer.prioritize(FILE_ID, wanted)
      await transfer.whenStored(FILE_ID, wanted, 60_000)
      heldAtArrival.push(chunks.size)
    }

    await Promise.all([fetch(), read(150).then(() => read(190))])

    // The first wanted chunk is the very first one stored. The second is asked for in
    // mid-download, when other chunks may already be on their way, so it gets some slack.
    expect(heldAtArrival[0]).toBe(1)
    expect(heldAtArrival[1]).toBeLessThan(10)
  })

  test('fails a wait for a chunk that all deny or that is late, and goes on', async () => {
    const swarm = new Swarm(100)
    swarm.join('anna', swarm.hashes.slice(1))
    const { transfer, chunks, fetch } = swarm.join('boris')
    const fetched = fetch()
    // Anna lacks chunk 0, so the first wait can't be met although chunk 1 exists. The second wants
    // the last two chunks, which do arrive, but not within 500 ms.
    const waits = [swarm.hashes.slice(0, 2), swarm.hashes.slice(98)].map((hashes) =>
      transfer.whenStored(FILE_ID, hashes, 500).catch((error) => error.message),
    )

    expect((await fetched).error).toMatchObject({ reason: 'waiting-holder' })
    expect(chunks.size).toBe(99)
    expect(await Promise.all(waits)).toEqual([
      'Download waits: no answering holder has the missing chunks of file yet',
      'whenStored: 2 chunks of file did not arrive in 500ms',
    ])
  })

  test('only one of two tabs serves, and the other takes over when it closes', async () => {
    const swarm = new Swarm(100)
    const working = swarm.join('anna', swarm.hashes)
    // The same DID joins twice with the same chunks, which stands for a second tab of one member.
    swarm.join('anna', swarm.hashes)
    const { error } = await swarm.join('boris').fetch({
      onProgress: (received) => received === 50 && working.transfer.dispose(),
    })
    expect(error).toBeUndefined()
    // Exactly 100 chunk frames mean that the second tab sent nothing that the first had already
    // delivered.
    expect(swarm.sent('chunk')).toHaveLength(100)
  })

  test('a holder answers no requests for a file that it is still downloading', async () => {
    const swarm = new Swarm(4)
    const anna = swarm.join('anna', swarm.hashes.slice(1))
    // Nobody has chunk 0, so this download can't finish. The empty handler keeps its rejection
    // from failing the test.
    anna.transfer.startDownload(FILE_ID, swarm.hashes).catch(() => {})
    await swarm.join('boris').fetch()
    expect(swarm.sent('claim')).toEqual([])
  })
})

describe('when nobody can send', () => {
  // The members present hold no chunks. Silence takes 14.5 seconds to be reported, while answers
  // settle the matter in 220 ms. The reason then depends on whether anna, named as the sender of
  // the file, is among those who answered.
  test.each([
    { present: [], reason: 'no-answer', ms: 14_500 },
    { present: ['clara'], reason: 'waiting-sender', ms: 220 },
    { present: ['clara', 'anna'], reason: 'waiting-holder', ms: 220 },
  ])('stalls with $reason after $ms ms', async ({ present, reason, ms }) => {
    const swarm = new Swarm(5)
    for (const did of present) swarm.join(did)
    const outcome = await swarm.join('boris').fetch({ senderDid: 'anna' })
    expect(outcome).toMatchObject({ ms, error: { code: 'stalled', reason } })
    expect(swarm.sent('complete')).toEqual([])
  })
})

describe('over a bad line', () => {
  test('the other holder finishes when one disappears halfway', async () => {
    const swarm = new Swarm(100)
    const anna = swarm.join('anna', swarm.hashes)
    swarm.join('clara', swarm.hashes)
    const { ms, error } = await swarm.join('boris').fetch({
      // From the 50th chunk on, anna's frames are replaced by nothing, as if she had gone without
      // notice.
      onProgress: (received) => received === 50 && (anna.rewrite = () => []),
    })
    expect(error).toBeUndefined()
    expect(ms).toBeLessThan(4000)
    expect(swarm.sent('chunk')).toHaveLength(100)
  })

  test.each([
    { holders: ['anna'], members: ['boris'] },
    { holders: ['anna', 'clara'], members: ['boris'] },
    { holders: ['anna'], members: ['boris', 'dora', 'emil', 'fred'] },
  ])(
    'each chunk travels once when the claims of $holders queue behind chunks on a slow link to $members',
    async ({ holders, members }) => {
      const swarm = new Swarm(64)
      // The time at which the link has sent what is queued. The holders share it, so two of them
      // are no faster than one.
      let linkFreeAt = 0
      swarm.deliveries = ({ kind, sender }) => {
        // The last member's first beacon arrives when the chunks for the first member have been sent.
        if (members.includes(sender.did)) return [150 * members.indexOf(sender.did)]
        // A chunk occupies the link for 500 ms and other frames take no time, but they wait their
        // turn. A claim sent after three chunks on an idle link arrives after 1500 ms.
        linkFreeAt = Math.max(linkFreeAt, Date.now()) + (kind === 'chunk' ? 500 : 0)
        return [linkFreeAt - Date.now()]
      }
      for (const did of holders) swarm.join(did, swarm.hashes)
      const outcomes = await Promise.all(members.map((did) => swarm.join(did).fetch()))
      expect(outcomes.filter(({ error }) => error)).toEqual([])
      // A late claim must not lead a member to ask again for chunks that are already queued. That
      // would push the count above 64.
      expect(swarm.sent('chunk')).toHaveLength(64)
    },
  )

  test.each([400, 1300])('asks again when a line cut after %i ms is back', async (cutAt) => {
    const swarm = new Swarm(60)
    swarm.join('anna', swarm.hashes)
    const boris = swarm.join('boris')
    setTimeout(() => (swarm.deliveries = () => []), cutAt)
    // The line is back after 8 seconds, and the explicit resend leaves 2.5 seconds for the rest of
    // the download.
    setTimeout(() => {
      swarm.deliveries = () => [0]
      boris.transfer.resendActiveDownloads()
    }, 8000)
    const { ms, error } = await boris.fetch()
    expect(error).toBeUndefined()
    expect(ms).toBeLessThan(10_500)
  })

  test('a member whose page reloads soon gets what was sent to the others meanwhile', async () => {
    const swarm = new Swarm(50)
    swarm.join('anna', swarm.hashes)
    const clara = swarm.join('clara')
    const page = swarm.join('boris')
    // The page is disposed of after 40 chunks while clara's download goes on, so chunks sent from
    // then on pass boris by.
    const cutOff = page.fetch({
      onProgress: (received) => received === 40 && page.transfer.dispose(),
    })
    await Promise.all([clara.fetch(), cutOff])
    // The same DID joins again with the chunks that the old page had stored, as a reloaded page
    // would.
    const { ms, error } = await swarm.join('boris', [...page.chunks.keys()]).fetch()
    expect(error).toBeUndefined()
    expect(ms).toBeLessThan(2000)
  })

  test.each([
    ['dropped', []],
    ['doubled', [0, 30]],
    ['shuffled', [300]],
  ])('completes with a tenth of all frames %s', async (_, mishap) => {
    // Odd seeds get a second holder and even ones have a single one, so both cases meet ten
    // different patterns of mishaps.
    for (let seed = 1; seed <= 20; seed++) {
      const swarm = new Swarm(80)
      let state = seed
      // A small repeatable random generator: a frame suffers the mishap when the new state is
      // divisible by 10. Seed 1 gives 48,271 and then 182,605,794, so its first two frames arrive
      // normally. The product stays far below 2 to the power 53, so no digits are lost.
      swarm.deliveries = () => ((state = (state * 48_271) % 0x7fff_ffff) % 10 ? [0] : mishap)
      swarm.join(`anna-${seed}`, swarm.hashes)
      if (seed % 2) swarm.join(`clara-${seed}`, swarm.hashes)
      expect((await swarm.join('boris').fetch()).error).toBeUndefined()
      // Allows up to half as many chunk frames again as the file has chunks, so recovery may not
      // resend it wholesale.
      expect(swarm.sent('chunk').length).toBeLessThan(120)
    }
  })
})

describe('with a liar', () => {
  // This data is well-formed base64, unlike the '!' below, so decoding does not reveal the lie.
  const wrongBytes = (frame: BlobFrame) => [
    frame.kind === 'chunk' ? { ...frame, data: 'bGll' } : frame,
  ]
  // Each entry receives the swarm and returns a `rewrite` for the liar. Those that return an empty
  // list for other frames also withhold the chunks. The last one uses the number of frames so far
  // as the device, so its claims seem to come from new devices.
  const LIES: Record<string, (swarm: Swarm) => Member['rewrite']> = {
    'sends wrong bytes': () => wrongBytes,
    'sends text that is not base64': () => (frame) => [
      frame.kind === 'chunk' ? { ...frame, data: '!' } : frame,
    ],
    'claims all and sends nothing':
      ({ hashes }) =>
      (frame) =>
        frame.kind === 'claim' ? [{ ...frame, hashes }] : [],
    'answers and never claims': () => (frame) =>
      frame.kind === 'claim' ? [{ ...frame, hashes: [] }] : [],
    'withdraws and renews its claim':
      ({ hashes }) =>
      (frame) =>
        frame.kind === 'claim'
          ? [
              { ...frame, kind: 'not-held', hashes },
              { ...frame, hashes },
            ]
          : [],
    'claims all from ever new devices':
      ({ hashes, frames }) =>
      (frame) =>
        frame.kind === 'claim'
          ? [{ ...frame, hashes, sender: { ...frame.sender, device: `${frames.length}` } }]
          : [],
  }

  describe.each(Object.entries(LIES))('who %s', (_, lie) => {
    // The two names sort before and after 'honest', so the result can't depend on which holder
    // comes first by name.
    test.each(['a-first', 'z-last'])('the honest holder delivers beside %s', async (did) => {
      const swarm = new Swarm(50)
      swarm.join(did, swarm.hashes).rewrite = lie(swarm)
      swarm.join('honest', swarm.hashes)
      const boris = swarm.join('boris')
      const { ms, error } = await boris.fetch()
      expect(error).toBeUndefined()
      expect(ms).toBeLessThan(20_000)
      // The comparison covers contents as well as hashes. The member 'sender' joins only after the
      // download, as a reference copy.
      expect(boris.chunks).toEqual(swarm.join('sender', swarm.hashes).chunks)
    })

    test('alone, the download reports an idle holder and stalls after a minute', async () => {
      const swarm = new Swarm(50)
      swarm.join('liar', swarm.hashes).rewrite = lie(swarm)
      const boris = swarm.join('boris')
      // Runs beside the download and asks for its state after 6 seconds, long before it fails. The
      // idle holder must be visible by then.
      const reported = sleep(6000).then(() => boris.transfer.liveStallOf(FILE_ID))
      expect(await boris.fetch()).toMatchObject({ ms: 60_000, error: { reason: 'idle-holder' } })
      expect(await reported).toBe('idle-holder')
      expect(boris.chunks.size).toBe(0)
    })
  })

  test('wrong bytes just ahead of each good copy do not shut it out', async () => {
    const swarm = new Swarm(50)
    // Each good chunk is preceded by a false one with the same hash under another sender's name.
    swarm.join('anna', swarm.hashes).rewrite = (frame) =>
      frame.kind === 'chunk'
        ? [...wrongBytes({ ...frame, sender: { did: 'liar' } }), frame]
        : [frame]
    expect((await swarm.join('boris').fetch()).error).toBeUndefined()
    // With 50 chunks from anna, none of her copies was turned down and requested again.
    expect(swarm.sent('chunk', 'anna')).toHaveLength(50)
  })

  test('an honest holder that was late once gets another turn', async () => {
    const swarm = new Swarm(1)
    swarm.join('a-liar', swarm.hashes).rewrite = wrongBytes
    const honest = swarm.join('honest', swarm.hashes)
    // The honest holder still claims the chunk but withholds it for 25 seconds. That is long
    // enough to look idle, yet within the minute after which a download from idle holders stalls.
    honest.rewrite = (frame) => (frame.kind === 'chunk' ? [] : [frame])
    setTimeout(() => (honest.rewrite = (frame) => [frame]), 25_000)
    expect((await swarm.join('boris').fetch()).error).toBeUndefined()
  })
})

describe('storing', () => {
  test('a chunk that cannot be stored fails the download, and the next attempt works at once', async () => {
    const swarm = new Swarm(30)
    swarm.join('anna', swarm.hashes)
    const boris = swarm.join('boris')
    const full = new DiskFullError('hash')
    // One error object is kept so that `toBe` can show that the download passes it on unchanged.
    const beforeStore = async () => {
      if (boris.chunks.size === 5) throw full
    }
    expect((await boris.fetch({ beforeStore })).error).toBe(full)
    // Lets whatever the failed attempt left running come to rest. The second attempt has no
    // `beforeStore`, so its writes succeed.
    await pass(5000)
    const { error, ms } = await boris.fetch()
    expect(error).toBeUndefined()
    expect(ms).toBeLessThan(2000)
  })

  test('a cancel is reported only after the write in progress has landed', async () => {
    const swarm = new Swarm(1)
    swarm.join('anna', swarm.hashes)
    let isWritten = false
    // The cancel fires while this write is asleep, and the flag is set only at the end. If `fetch`
    // settled earlier, the flag would still be false.
    const put = async () => {
      setTimeout(() => boris.transfer.cancelDownload(FILE_ID))
      await sleep(1000)
      isWritten = true
    }
    const blobStore = { filterAvailable: async () => [], get: async () => undefined, put }
    const boris = swarm.join('boris', [], { blobStore })
    expect((await boris.fetch()).error).toMatchObject({ code: 'cancelled' })
    expect(isWritten).toBe(true)
  })

  test('a disk that hangs for a while is not blamed on the holders', async () => {
    const swarm = new Swarm(40)
    swarm.join('anna', swarm.hashes)
    const boris = swarm.join('boris')
    // Writes wait 90 seconds as long as nothing is stored, which is longer than the minute after
    // which idle holders make a download stall.
    const beforeStore = () => sleep(boris.chunks.size ? 0 : 90_000)
    expect((await boris.fetch({ beforeStore })).error).toBeUndefined()
  })
})
