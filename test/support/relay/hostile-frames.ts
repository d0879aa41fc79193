/*
 * Generates reproducibly chosen junk traffic for testing how a client treats a relay that
 * oversteps its bounds. Each frame starts as a plausible template filled with the target's ids,
 * then may have fields overwritten, and is finally turned into text that may be cut short. The
 * seed fixes the choices, but the timestamps follow the clock.
 */
import { Dice } from '../scenario/dice'

/** What a hostile relay may have learned of another relay's traffic. */
export interface Target {
  chatId: string
  poolId: string
  envelopeId: string
  /** An address of its own. */
  address: string
}

/**
 * All of these survive `JSON.stringify` as they are; `Infinity` or `undefined` would not. 2 ** 53
 * is just past the largest safe integer.
 */
const WRONG = [null, [], {}, '', 'x'.repeat(5000), -1, 0, 1e308, 2 ** 53, true, false, '__proto__']

/**
 * Returns frames that nobody asked for and that speak about another relay's pool, chat and envelopes,
 * most of them damaged at random.
 */
export function hostileFrames(count: number, target: Target, seed: string): string[] {
  const dice = new Dice(seed)
  const templates = templatesFor(target)
  return Array.from({ length: count }, () => {
    const [type, payload] = dice.pick(templates)!
    // Envelopes are flat, other frames nest their fields under `payload`. The copy keeps the
    // damage below out of the template, which later frames use again.
    const frame = type === 'envelope' ? { ...payload } : { type, payload: { ...payload } }
    const fields = (type === 'envelope' ? frame : frame.payload) as Record<string, unknown>
    // Zero changes leaves the frame intact, and two changes may hit the same field.
    for (let changes = dice.between(0, 3); changes > 0; changes--) {
      const field = dice.pick(Object.keys(fields))
      if (field) fields[field] = dice.pick([...WRONG, ...Object.values(target)])
    }
    const text = JSON.stringify(frame)
    // A throw of 0, one in ten, cuts the text at a random length, from empty to complete.
    return dice.between(0, 9) ? text : text.slice(0, dice.between(0, text.length))
  })
}

function templatesFor({ chatId, poolId, envelopeId, address }: Target): [string, object][] {
  // 31,536,000,000 ms are 365 days; the factor 1000 turns milliseconds into microseconds.
  const inAYear = (Date.now() + 31_536_000_000) * 1000
  const clock = { t1: inAYear, t2: inAYear, t3: inAYear }
  const peer = { serverId: address, endpoints: [address], poolIds: [poolId] }
  return [
    ['envelope', { v: 3, id: envelopeId, c: chatId, ts: inAYear, e: 'e' }],
    ['envelope', { v: 3, id: 'another', c: chatId, ts: inAYear, e: 'e', cl: 'r' }],
    ['pool_challenge', { challenges: { [poolId]: 'challenge' } }],
    ['pool_authorized', { results: { [poolId]: true } }],
    ['pool_authorized', { results: { [poolId]: false } }],
    ['subscribed', { chatId }],
    ['unsubscribed', { chatId }],
    ['ack', { eventId: envelopeId, chatId, q: 1e12, ...clock }],
    ['pong', { on: ['a'.repeat(16)], c: 0, q: 1e12, ...clock }],
    ['presence_update', { h: 'a'.repeat(16), on: true, ts: inAYear }],
    ['peers', { serverId: address, peers: [peer] }],
    ['ice_servers', { servers: [{ urls: 'turn:hers.example' }] }],
    ['knock_terms', { chatId, epoch: 1, difficulty: 64 }],
    ['evicted', { frames: 9, lost: [{ c: chatId, id: envelopeId, ts: 1 }], folded: {}, chats: {} }],
    ['evicted', { frames: 9, lost: [], folded: { [chatId]: 0 }, chats: { [chatId]: 1 } }],
    ['error', { code: 'pool_auth_required', chatId, poolId }],
    ['event', { type: 'chat_deleted', chatId }],
  ]
}
