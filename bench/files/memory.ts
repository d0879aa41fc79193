/*
 * Compares the peak memory of a sending and a receiving page for a file of 1 GiB with the peaks
 * for 128 MiB. Both transfers run one after the other while the module loads, and the measures
 * only hand out the stored figures. Each transfer brings a host and a guest into one chat, starts
 * watching both pages and then moves the file.
 */
import { bench } from '../bench'
import { watchPeakMemory } from '../support/peak-memory'
import { Stage } from '../support/stage'

const SMALL_BYTES = 128 * 2 ** 20
const LARGE_BYTES = 2 ** 30

interface Peaks {
  sender: number
  receiver: number
}

const stage = await Stage.start({ record: false })
const [small, large] = [await transfer(SMALL_BYTES), await transfer(LARGE_BYTES)]

// A transfer takes minutes and yields both figures, so each size is transferred only once.
export default bench({
  in: 'node',
  close: () => stage.stop(),
  measures: (['sender', 'receiver'] as const).map((side) => ({
    name: `peak memory of the ${side}'s page for 1 GiB, against 128 MiB`,
    atMost: 1.5,
    unit: 'MiB',
    bare: () => small[side],
    ours: () => large[side],
  })),
})

/** Sends, fetches and checks one file between two new profiles. */
async function transfer(size: number): Promise<Peaks> {
  const { page: sender, chatId } = await stage.host(0)
  const { page: receiver, did } = await stage.engine('guest', 'Boris')
  const invitation = await sender.evaluate((each) => engine.invite(each.chatId, each.did), {
    chatId,
    did,
  })
  await receiver.evaluate((each) => engine.join(each), invitation)
  // The sender asks its own member list every 100 ms until it holds two people, so the file is not
  // sent before the guest has arrived there.
  await sender.evaluate(async (chat) => {
    while ((await engine.members(chat)).length < 2)
      await new Promise((later) => setTimeout(later, 100))
  }, chatId)

  const senderPeak = await watchPeakMemory(sender)
  const receiverPeak = await watchPeakMemory(receiver)
  const fileId = await sender.evaluate(sendFile, { chatId, size })
  await receiver.evaluate(fetchFile, { chatId, fileId })
  const peaks = { sender: senderPeak(), receiver: receiverPeak() }
  // Closing both contexts ends these pages before the next size is transferred.
  await Promise.all([sender, receiver].map((page) => page.context().close()))
  return peaks
}

/**
 * Playwright runs this inside the page from its source text. It can use its argument and the
 * page's `engine`, but nothing else from this module.
 */
async function sendFile({ chatId, size }: { chatId: string; size: number }): Promise<string> {
  // The file repeats one block, so that creating it takes no memory.
  const block = new Blob([new Uint8Array(2 ** 21)])
  // The size must be a multiple of the 2 MiB block, because the quotient becomes an array length:
  // 128 MiB gives 64 blocks, 1 GiB gives 512, and a fraction would throw.
  const file = new File(Array<Blob>(size / block.size).fill(block), 'data.bin')
  return (await engine.service.whenFileService()).sendFile(chatId, file)
}

async function fetchFile({ chatId, fileId }: { chatId: string; fileId: string }): Promise<void> {
  const files = await engine.service.whenFileService()
  // The id can arrive here before this page knows the file, so its metadata is awaited first.
  while (!(await files.getFileMetadata(fileId)))
    await new Promise((later) => setTimeout(later, 100))
  await files.ensureFile(fileId, chatId)
}
