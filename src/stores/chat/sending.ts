import { errorMessageOf } from '@/base/errors'
import { KeyedQueue } from '@/base/keyed-queue'
import { sleep } from '@/base/sleep'
import { omitNullish } from '@/base/values'
import type { ChatState } from '@/chat/chat-state'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import type { CommandAnswer, CommandParams, ContractClient } from '@/client/contract/types'
import { nodeFacade } from '@/client/node/current-node'
import type { MessageFormat } from '@/protocol/types'
import { StickerSendRefusal } from '@/stickers/errors'
import { logRefusal, throwRefusal } from './refusals'
import type { ChatEngine, StickerSendOutcome } from './types'
import { commandUntilDone } from './unfinished-commands'

export const SEND_RETRY_WINDOW_MS = 10_000
export const SEND_RETRY_PAUSE_MS = 700

export interface SendingDeps {
  contract: ContractClient
  engine: () => Promise<Pick<ChatEngine, 'sendSticker'>>
  lists: ChatState['messageListRegistry']
  openChatId: () => string | undefined
}

/** Implements sending, editing and deleting messages. */
export function setUpSending({ contract, engine, lists, openChatId }: SendingDeps) {
  /** Keeps each chat's messages in the order in which they were written. */
  const sends = new KeyedQueue()

  /** Sends a message, retrying while the chat is "not-ready", as it may be just after opening. */
  async function send(
    params: CommandParams['send'],
    onAnswerLost: () => void,
  ): Promise<CommandAnswer<{ messageId: string }>> {
    const deadline = Date.now() + SEND_RETRY_WINDOW_MS
    for (;;) {
      const node = nodeFacade()
      const answer = await (node
        ? node.command('send', params, { onAnswerLost })
        : contract.command('send', params))
      if (answer.ok) return answer
      const { code, message } = answer
      const hasLeft = ![undefined, params.chat].includes(openChatId())
      if (code === 'not-ready' && Date.now() < deadline && !hasLeft) {
        await sleep(SEND_RETRY_PAUSE_MS)
        continue
      }
      if (code !== 'bad-params') console.warn(`[ChatStore] send: ${code} ${message}`)
      return answer
    }
  }

  /**
   * Resolves when the next message may follow: after the answer, or once a restart of the local node
   * has lost it. The next message would otherwise show up only when this one has timed out.
   */
  async function sendInTurn(params: CommandParams['send']) {
    let passTurn = (): void => {}
    const isLost = new Promise<void>((resolve) => (passTurn = resolve))
    const answer = send(params, passTurn)
    await Promise.race([answer, isLost])
    return { answer }
  }

  function chatOfMessage(messageId: string): string {
    const chat = lists.findMessage(messageId)?.chatId ?? openChatId()
    if (!chat) throw new Error('Чат сообщения не найден')
    return chat
  }

  async function react(name: 'reaction.add' | 'reaction.remove', message: string, emoji: string) {
    const chat = lists.findMessage(message)?.chatId ?? openChatId()
    if (!message || !emoji || !chat) return undefined
    const target = `${chat} ${message} ${emoji}`
    return commandUntilDone(contract, name, { chat, message, emoji }, target)
  }

  return {
    /** Resolves with undefined if the message's chat is unknown, as does `removeReaction`. */
    addReaction: (messageId: string, emoji: string) => react('reaction.add', messageId, emoji),
    removeReaction: (messageId: string, emoji: string) =>
      react('reaction.remove', messageId, emoji),

    /** Forwards a message to another chat. A refusal is returned for the caller to show. */
    async forwardMessage(
      { id: message, chatId: chat }: Pick<MessageRow, 'id' | 'chatId'>,
      to: string,
    ) {
      const answer = await contract.command('message.forward', { chat, message, to })
      return logRefusal('message.forward', answer)
    },

    /**
     * Sends a message; sends within one chat run in order. A refusal is returned for the caller to
     * show.
     */
    async sendMessage(
      text: string,
      replyTo?: string,
      format?: MessageFormat,
      quote?: string,
      chat = openChatId() ?? '',
    ) {
      const answered = replyTo ? { replyTo, quote } : {}
      const params = { chat, text, ...omitNullish({ format, ...answered }) }
      const { answer } = await sends.run(chat, () => sendInTurn(params))
      return answer
    },

    /** Sends a sticker of an installed pack, by default to the open chat. Never rejects. */
    async sendSticker(
      packId: string,
      stickerId: string,
      chat = openChatId(),
    ): Promise<StickerSendOutcome> {
      if (!chat) return { ok: false, reason: 'no open chat', code: 'no-chat' }
      try {
        await (await engine()).sendSticker(packId, stickerId, chat)
        return { ok: true }
      } catch (error) {
        console.error('[ChatStore] The sticker was not sent:', error)
        const reason = errorMessageOf(error) ?? String(error)
        const code = error instanceof StickerSendRefusal && { code: error.code }
        return { ok: false, reason, ...code }
      }
    },

    /**
     * Rejects with the refusal's message if the command is refused, as does `deleteMessage`. Pass the
     * chat if another one may be open by now: a message that is not loaded is looked for in that one.
     */
    async editMessage(
      message: string,
      text: string,
      format?: MessageFormat,
      chat = chatOfMessage(message),
    ): Promise<void> {
      const params = { chat, message, text, ...omitNullish({ format }) }
      throwRefusal(await contract.command('message.edit', params))
    },

    async deleteMessage(message: string, chat = chatOfMessage(message)): Promise<void> {
      const target = `${chat} ${message}`
      throwRefusal(await commandUntilDone(contract, 'message.delete', { chat, message }, target))
    },
  }
}
