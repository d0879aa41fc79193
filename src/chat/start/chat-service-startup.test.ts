/*
 * Runs the whole chat service through a test client to check its start-up. Services come up
 * without a connection and may be initialized again, at the same time or later, without doubling
 * listeners, coordinator or connections. A start-up for an identity that is no longer selected
 * must not take over from the current one.
 */
import { expect, it, vi } from 'vitest'
import { switchIdentity } from '@test/support/fakes/chat-ports'
import { SharedAccount } from '@test/support/fakes/account'
import { ChatClient } from '@test/support/chat/chat-client'
import { makeIdentity } from '@test/support/identity'
import { addressFor, testPool, testRelay } from '@test/support/relay/relay-client'
import { Listeners } from '@/base/listeners'
import { until } from '@test/support/until'

it('starts offline, sends pending messages once connected, and adds no listeners when restarted', async () => {
  const relay = await testRelay()
  const account = new SharedAccount().device()
  const anna = await ChatClient.named('anna', undefined, { account })
  const { service, avatar } = anna
  await service.whenServicesUp()
  const chat = await anna.create()
  // No pool has been added yet, so the message has to wait. Its id is used below to recognize the
  // relay's acknowledgement.
  const id = await anna.say(chat, 'Is anybody there?')

  const router = service.wsAdapter.getPoolRouter()
  const pool = await testPool(addressFor(relay, 'anna'))
  await router.addPool(pool)
  await router.connectToServer(pool.serverUrl, [pool.id])
  await relay.seen({ client: 'anna', type: 'ack', id })

  await until(() => expect(service.opening.isSyncReady).toBe(true))
  const coordinator = service.syncCoordinator
  // The spies are set after the first start-up, so they see only what a restart adds. Spying on
  // the prototype covers every `Listeners` instance.
  const listening = [
    vi.spyOn(Listeners.prototype, 'add'),
    vi.spyOn(service.state.eventStore, 'on'),
    vi.spyOn(service.state.membershipCache, 'onChanged'),
    vi.spyOn(account, 'onValue'),
    vi.spyOn(account, 'onSyncSwitch'),
  ]
  // Two overlapping calls come first and a later one follows, since a guard against one case need
  // not cover the other.
  await Promise.all([service.initializeServices(avatar.id), service.initializeServices(avatar.id)])
  expect(service.identities.current()?.name).toBe('anna')
  await service.initializeServices(avatar.id)
  for (const listen of listening) expect(listen).not.toHaveBeenCalled()
  expect(service.syncCoordinator).toBe(coordinator)
  expect(router.getConnections()).toHaveLength(1)
})

it('keeps the current identity when another identity’s start-up finishes later', async () => {
  const { service, avatar: anna } = await ChatClient.named('anna')
  const masha = await makeIdentity(service.db, 'masha', service.keys.keyStore)
  await switchIdentity(service, masha)
  // Initializes for anna after masha has been selected, as a slow start-up would when it finishes
  // late.
  await service.initializeServices(anna.id)
  expect(await service.state.readCursors.readerDidIn('any chat')).toBe(masha.did)
  expect(service.identities.current()?.name).toBe('masha')
})
