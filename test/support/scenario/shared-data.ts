/*
 * Adds two kinds of random operation to a round: writing a shared record and sending a file. Both
 * first ask who can read the author's writes now, then act, and log the result in the round with
 * those readers. Downloads come later and apart from this: they are started for all logged files
 * at once and fill in each file's results while the caller lets time pass.
 */
import { randomBytes } from 'node:crypto'
// Sending a file imports this on first use, which would let the virtual clock run away meanwhile.
import '@/files/describe/describe-media'
import { sleep } from '@/base/sleep'
import { DownloadStalledError } from '@/files/transfer/errors'
import { byClock } from '../device-clock'
import { asMember, audienceOf, type Operations } from './operations'
import type { Player } from './player'
import type { Round } from './round'

export const SHARED_DATA: Operations = [
  [12, asMember(writePin)],
  [3, asMember(sendFile)],
]

// ── Records ──

/** Writes or removes a key of the founder's collection "pins". */
async function writePin(round: Round, author: Player): Promise<void> {
  const { chat, dice, founder, pins } = round
  const audience = await audienceOf(round, author)
  if (!audience) return
  const key = dice.pick(['a', 'b', 'c'] as const)
  // One roll in four gives 0 and so removes the key. Numbers start at 1, so the truth test below
  // takes only undefined for a removal.
  const value = dice.between(0, 3) ? pins.length + 1 : undefined
  const body = value ? { t: { y: 'message', i: key }, s: { t: value } } : {}
  const now = dice.pick([true, false])
  const outcome = await round.act(author, `sets ${key} to ${value}`, ({ service }) =>
    service.collections.write(chat, { owner: founder.did, name: 'pins', key, body }, { now }),
  )
  // An interrupted write may still take effect, so it is logged too. A refused one is not, and the
  // next write uses its number again.
  if (outcome !== 'refused') pins.push({ author, key, value, outcome, readers: audience.readers })
}

// ── Files ──

const RETRY_MS = 10_000

async function sendFile(round: Round, author: Player): Promise<void> {
  const audience = await audienceOf(round, author)
  if (!audience) return
  // The seed fixes only the length: 3 bytes become 6 hex characters, but which ones differs from
  // run to run.
  const text = randomBytes(round.dice.between(1, 20_000)).toString('hex')
  const name = `f${round.files.length}`
  let id = ''
  const outcome = await round.act(author, `sends the file ${name}`, async ({ service }) => {
    id = await service.sendFile(new File([text], name), { chatId: round.chat, silent: true })
  })
  // Without a finished call there may be no id to download by, so an interrupted send is not
  // logged.
  if (outcome === 'done') round.files.push({ id, name, text, author, readers: audience.readers })
}

/** Makes every player start downloading every file. */
export function fetchFiles({ chat, files, players }: Round): void {
  for (const file of files) {
    // A player has no entry here until their download ends.
    const fetched = (file.fetched = new Map())
    for (const player of players)
      void byClock(player.account?.clock, () => fetchFile(player, chat, file.id)).then((text) =>
        fetched.set(player, text),
      )
  }
}

/** Downloads a file, trying again whenever nobody can send it at the moment. */
async function fetchFile(player: Player, chat: string, id: string): Promise<string> {
  try {
    // The client is read anew on each try, since a reopened page has a new one.
    return await (await player.client.service.fileService!.downloadFile(id, chat)).text()
  } catch (error) {
    // Any other error becomes the result, so the promise that nobody awaits does not reject.
    if (!(error instanceof DownloadStalledError)) return String(error)
    await sleep(RETRY_MS)
    return fetchFile(player, chat, id)
  }
}
