import { shallowReactive } from 'vue'

const sendings = shallowReactive(new Set<{ chat: string; label: string }>())

/** Returns the labels of the files that have left the composer and are not sent yet. Reactive. */
export const filesInFlight = (chat: string): string[] =>
  [...sendings].filter((sending) => sending.chat === chat).map(({ label }) => label)

/** Lists files under a label until `send` ends. */
export async function whileSendingFiles<Result>(
  chat: string,
  label: string,
  send: () => Promise<Result>,
): Promise<Result> {
  const sending = { chat, label }
  sendings.add(sending)
  try {
    return await send()
  } finally {
    sendings.delete(sending)
  }
}
