import { shallowRef } from 'vue'

/** Where a timeline should go: to a message, or to a time in microseconds. */
export type JumpTarget = { messageId: string } | { micros: number }

/** `at` is the time of the request, in milliseconds. */
export type JumpRequest = JumpTarget & { chatId: string; at: number }

/** A request whose chat never opened must not move that chat's timeline much later. */
const EXPIRES_MS = 60_000

const pending = shallowRef<JumpRequest>()

const publish = (chatId: string, target: JumpTarget): JumpRequest =>
  (pending.value = { ...target, chatId, at: Date.now() })

/** Asks the chat's timeline to show a message, now or as soon as the chat is on screen. */
export const requestMessageJump = (chatId: string, messageId: string): JumpRequest =>
  publish(chatId, { messageId })

/** Asks the chat's timeline to show the first message at or after a time, in microseconds. */
export const requestTimeJump = (chatId: string, micros: number): JumpRequest =>
  publish(chatId, { micros })

/** Returns the jump request that waits for this chat's timeline, if there is one. Reactive. */
export const pendingJumpFor = (chatId: string): JumpRequest | undefined =>
  pending.value?.chatId === chatId ? pending.value : undefined

/** Removes and returns the chat's pending jump request, so that each request is handled once. */
export function takeJumpRequest(chatId: string): JumpRequest | undefined {
  const request = pendingJumpFor(chatId)
  if (!request) return undefined
  pending.value = undefined
  return Date.now() - request.at < EXPIRES_MS ? request : undefined
}
