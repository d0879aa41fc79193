/*
 * Runs `openStickerServiceChat` against a fake contract, a fresh local storage and a service card
 * with a real signature. Calling it repeatedly within a test shows what it remembers: the chat is
 * found again by the service's DID, and a note in local storage tells whether the knock is still
 * owed.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { fakeContract } from '@test/support/fakes/contract'
import { MemoryStorage } from '@test/support/memory-storage'
import { resetKeySharingAsker, setKeySharingAsker } from '@/keys/epochs/sharing-consent'
import type { ChatRow } from '@/client/contract/types'
import { generateAvatarKeysV2 } from '@/keys/crypto/did-crypto'
import { setKeySharingPolicy } from '@/keys/epochs/key-sharing'
import { buildParticipantCard } from '@/protocol/contact/cards'
import { proveDidOwnership } from '@/protocol/crypto/did'
import { localStorageKeys } from '@/platform/local-storage'
import { chatStorePorts } from './chat/ports'
import { REQUEST_NOTE_PREFIX } from './knocks/request-notes'
import { openStickerServiceChat } from './sticker-service-chat'

const CHAT = 'dev:stickers:1'
const open = () => openStickerServiceChat({ avatarId: 'anna', poolSlug: 'dev', avatarName: 'Anna' })

let contract = fakeContract()
const knocks = () => contract.asked.filter(({ name }) => name === 'knock.send').length
const confirm = vi.fn<() => Promise<boolean>>()
const configure = (stickerService: object | undefined) =>
  vi.stubGlobal('__KIV_CONFIG__', { stickerService })

/**
 * Real keys are needed because the card is verified before anything else happens.
 */
const { coldKey, hotKey } = await generateAvatarKeysV2('bot', 'Bot')
const card = await buildParticipantCard({
  coldPublicKey: coldKey.publicKey,
  hotPublicKey: hotKey.publicKey,
  mailboxPublicKey: 'mailbox',
  prove: async (did, hot) =>
    (await proveDidOwnership(did, hot, coldKey.privateKey!, coldKey.publicKey)).signature,
})

beforeEach(() => {
  // The note of an owed knock lives here, so a shared storage would carry it into the next test.
  vi.stubGlobal('localStorage', new MemoryStorage())
  configure(card)
  contract = fakeContract()
  contract.push('chats', [])
  // The new chat joins the list, so the next call finds it instead of creating another.
  contract.answer('chat.create', () => {
    contract.push('chats', [{ id: CHAT, type: 'direct', peer: card.did } as ChatRow])
    return { chatId: CHAT }
  })
  chatStorePorts.fill({ contract: contract.client })
  setKeySharingPolicy(() => true)
  setKeySharingAsker(confirm.mockReset().mockResolvedValue(true))
})
afterEach(() => {
  resetKeySharingAsker()
  vi.unstubAllGlobals()
})

it('sends a declined or refused knock at the next call, and a delivered one only once', async () => {
  // The chat is created and noted as owed before the consent question, so declining leaves both
  // behind for the next call.
  confirm.mockResolvedValueOnce(false)
  await expect(open()).rejects.toThrow('sticker-pack')
  expect(knocks()).toBe(0)
  contract.refuse('knock.send', 'knock_disabled', 1)
  await expect(open()).rejects.toThrow('knock_disabled')
  // `existed` is still false although the chat was found, because its knock was owed until now.
  expect(await open()).toEqual({ chatId: CHAT, existed: false })
  expect(await open()).toEqual({ chatId: CHAT, existed: true })
  // The refused and the delivered knock; the declined one never reached the contract.
  expect(knocks()).toBe(2)
  expect(contract.asked.filter(({ name }) => name === 'chat.create')).toHaveLength(1)
})

it('leaves a knock that could not be sent in time to the page, and to the next one', async () => {
  // A timeout counts as waiting rather than refused, so the owed note is cleared and the second
  // call does not knock again. The request note stays in storage for the repeat.
  contract.refuse('knock.send', 'timeout', 1)
  expect(await open()).toEqual({ chatId: CHAT, existed: false, isWaiting: true })
  expect(await open()).toEqual({ chatId: CHAT, existed: true })
  expect(knocks()).toBe(1)
  expect(localStorageKeys(REQUEST_NOTE_PREFIX)).toHaveLength(1)
})

it('refuses a missing or false card', async () => {
  configure(undefined)
  await expect(open()).rejects.toThrow('не настроена')
  // The proof was signed for the bot's own DID, so swapping in another one breaks the card.
  configure({ ...card, did: 'did:kiv:avatar-mallory' })
  await expect(open()).rejects.toThrow('did_mismatch')
  // The card is checked before any chat is created, so neither failure leaves a chat behind.
  expect(contract.asked).toEqual([])
})
