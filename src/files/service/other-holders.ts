import { logError } from '@/base/errors'
import { groupBy } from '@/base/group-by'
import { inGroups } from '@/base/in-groups'
import { withTabLock } from '@/platform/tabs/with-tab-lock'
import { opaqueId, sha256Hex } from '@/protocol/encoding'
import type { BlobFrame } from '@/protocol/events/blob-frames'
import type { FileMetadataRow } from '@/storage/schema'
import { peerKey, postFrame, type SendDeps } from '../transfer/peers'
import type { FileServiceDeps } from './deps'

type Deps = Pick<FileServiceDeps, 'db' | 'instanceId' | 'getMyDid' | 'sendEnvelope'>

/** How the id of a question begins. It stands where other frames name a file. */
const QUESTION = 'held-'
const ANSWER_MS = 5000
/** A relay may drop a larger question. */
const MAX_FILES_ASKED = 500

const freeingLock = ({ name }: Pick<Deps['db'], 'name'>) => `kiv.files.freeing:${name}`

/** Frees space. Meanwhile, no tab of this device tells others that it holds their files. */
export const whileFreeing = <Result>(
  db: Pick<Deps['db'], 'name'>,
  work: () => Promise<Result>,
): Promise<Result> => withTabLock(freeingLock(db), work)

/**
 * Finds out which files other devices hold, so that freeing space does not delete the last copy.
 *
 * One request for each chat lists the root hashes of the files in question. Every device that is online
 * answers with a claim, which names the files that it holds whole and may serve there. Older versions
 * deny them all, so that more is kept than needed.
 *
 * A device that is freeing space answers only afterwards. If several count on each other's copies, the last
 * one to begin therefore finds nobody to count on, and keeps its own. If they begin at the same moment, the
 * one with the smallest id gives up first, and then answers the others.
 */
export class OtherHolders {
  readonly #onAnswer = new Map<string, (answer: BlobFrame<'claim'>) => Promise<void>>()
  /** When a device with a smaller id last asked. */
  #rivalAskedAt = -Infinity

  constructor(private readonly deps: Deps) {}

  /** Returns those of the files that another device holds now, and those that have been deleted. */
  async heldElsewhere(fileIds: readonly string[]): Promise<ReadonlySet<string>> {
    const files = (await this.deps.db.fileMetadata.bulkGet([...fileIds])).filter((row) => !!row)
    const held = files.filter(({ isDeleted }) => isDeleted)
    const live = files.filter(({ isDeleted }) => !isDeleted)
    const questions = [...groupBy(live, ({ chatId }) => chatId).values()].flatMap((inChat) =>
      inGroups(inChat, MAX_FILES_ASKED),
    )
    const asking = questions.map((files) =>
      this.#ask(files).then(
        (confirmed) => held.push(...confirmed),
        logError('[FileService] Other holders of files were not asked:'),
      ),
    )
    await Promise.all(asking)
    return new Set(held.map(({ id }) => id))
  }

  /** Whether a device of somebody whom `trusts` accepts holds the file, and may serve it in its chat. */
  async isServedBy(
    file: FileMetadataRow,
    trusts: (did: string) => Promise<boolean>,
  ): Promise<boolean> {
    return (await this.#ask([file], trusts)).length > 0
  }

  /** Asks about files of one chat. */
  async #ask(
    files: readonly FileMetadataRow[],
    trusts?: (did: string) => Promise<boolean>,
  ): Promise<FileMetadataRow[]> {
    const sender = await this.#senderIn(files[0]!.chatId)
    const need = [...new Set(files.map(({ hash }) => hash))]
    const unconfirmed = groupBy(files, bodyKey)
    const confirmed: FileMetadataRow[] = []
    // A new id for each question, because a late answer to an earlier one may no longer be true.
    const id = QUESTION + opaqueId()
    await new Promise<void>((resolve) => {
      let timer = setTimeout(() => {
        // The device with the smaller id may be freeing space too, and answers once it has given up.
        const isRivalWaiting = Date.now() - this.#rivalAskedAt < 2 * ANSWER_MS
        if (isRivalWaiting) timer = setTimeout(resolve, ANSWER_MS)
        else resolve()
      }, ANSWER_MS)
      this.#onAnswer.set(id, async ({ hashes: bodies, sender: { did } }) => {
        if (trusts && !(await trusts(did))) return
        for (const body of bodies) {
          confirmed.push(...(unconfirmed.get(body) ?? []))
          unconfirmed.delete(body)
        }
        if (unconfirmed.size) return
        clearTimeout(timer)
        resolve()
      })
      postFrame(sender, id, { kind: 'request', need })
    })
    this.#onAnswer.delete(id)
    return confirmed
  }

  static isQuestion({ fileId }: BlobFrame): boolean {
    return fileId.startsWith(QUESTION)
  }

  /** Handles another device's question, or its answer to one. */
  handleFrame(frame: BlobFrame, chatId: string): void {
    if (frame.kind === 'claim')
      this.#onAnswer.get(frame.fileId)?.(frame).catch(logError('[FileService] An answer was lost:'))
    // Not awaited, because the answers that this device may be waiting for come after this frame.
    if (frame.kind === 'request')
      this.#answer(frame, chatId).catch(logError('[FileService] Held files were not told:'))
  }

  async #answer(
    { fileId, need, sender: rival }: BlobFrame<'request'>,
    chatId: string,
  ): Promise<void> {
    const sender = await this.#senderIn(chatId)
    const self = { did: sender.myDid, device: sender.instanceId }
    if (peerKey(rival) < peerKey(self)) this.#rivalAskedAt = Date.now()
    // Another tab may be answering a question, which takes a moment.
    const signal = AbortSignal.timeout(2 * ANSWER_MS)
    const hashes = await withTabLock(
      freeingLock(this.deps.db),
      () => this.#heldHere(chatId, need, sender.myDid),
      signal,
    )
    if (hashes.length) postFrame(sender, fileId, { kind: 'claim', hashes })
  }

  async #heldHere(chatId: string, rootHashes: readonly string[], myDid: string): Promise<string[]> {
    const { fileMetadata, fileChunks, chunkChats } = this.deps.db
    const copies = await fileMetadata.where('hash').anyOf(rootHashes).toArray()
    const files = copies.filter((file) => file.chatId === chatId && !file.isDeleted)
    const chunks = files.flatMap((file) => file.chunks)
    const held = new Set(await fileChunks.filterAvailable(chunks))
    // What came from another chat may not be served here unless it was shared from there. That is too
    // much to find out for many files at once, so only our own are certain.
    const origins = await chunkChats.bulkGet(chunks)
    const foreign = new Set(
      origins.flatMap((it) => (it && !it.chats.includes(chatId) ? it.hash : [])),
    )
    const isServable = ({ senderDid }: FileMetadataRow, hash: string) =>
      held.has(hash) && (senderDid === myDid || !foreign.has(hash))
    return files.filter((file) => file.chunks.every((hash) => isServable(file, hash))).map(bodyKey)
  }

  async #senderIn(chatId: string): Promise<SendDeps> {
    const { instanceId, getMyDid, sendEnvelope } = this.deps
    const myDid = await getMyDid(chatId)
    return { instanceId, myDid, sendFn: (event) => sendEnvelope(event, chatId) }
  }
}

/** Names a file's encrypted bytes. The same content may have been encrypted more than once. */
const bodyKey = ({ chunks }: FileMetadataRow): string => sha256Hex(chunks.join())
