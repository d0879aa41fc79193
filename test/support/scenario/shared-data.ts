import { randomBytes } from 'node:crypto'
// Sending a file imports this on first use, which would let the virtual clock run away meanwhile.
import '@/files/describe/describe-media'
import { asMember, audienceOf, type Operations, OPERATIONS } from './operations'
import type { Player } from './player'
import type { Round } from './round'

export const WITH_SHARED_DATA: Operations = [
  ...OPERATIONS,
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
  const value = dice.between(0, 3) ? pins.length + 1 : undefined
  const body = value ? { t: { y: 'message', i: key }, s: { t: value } } : {}
  const now = dice.pick([true, false])
  const outcome = await round.act(author, `sets ${key} to ${value}`, ({ service }) =>
    service.collections.write(chat, { owner: founder.did, name: 'pins', key, body }, { now }),
  )
  if (outcome !== 'refused') pins.push({ author, key, value, outcome, readers: audience.readers })
}

// ── Files ──

async function sendFile(round: Round, author: Player): Promise<void> {
  const audience = await audienceOf(round, author)
  if (!audience) return
  const text = randomBytes(round.dice.between(1, 20_000)).toString('hex')
  const name = `f${round.files.length}`
  let id = ''
  const outcome = await round.act(author, `sends the file ${name}`, async ({ service }) => {
    id = await service.sendFile(new File([text], name), { chatId: round.chat, silent: true })
  })
  if (outcome === 'done') round.files.push({ id, name, text, author, readers: audience.readers })
}

/** Makes every player start downloading every file. */
export function fetchFiles({ chat, files, players }: Round): void {
  for (const file of files) {
    const fetched = (file.fetched = new Map())
    for (const player of players)
      void player.client.service.fileService
        ?.downloadFile(file.id, chat)
        .then((blob) => blob.text(), String)
        .then((text) => fetched.set(player, text))
  }
}
