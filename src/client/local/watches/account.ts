/*
 * Feeds the views of the profile, knocks, storage space and files being sent from their sources.
 * Each watcher returns a function that stops it. The profile is rebuilt asynchronously on a
 * change, while knocks and sending read their source directly. Failures of optional data are
 * logged and leave a smaller value instead of none.
 */
import { logError } from '@/base/errors'
import type { ProfileValue } from '../../contract/types'
import type { ProfileSource } from '../deps'
import { rebuildOnChange, logViewFailure, createParallelViewBuilder } from './view-builder'
import { deliverOnChange, requireChat, requireSource, type ViewWatcher } from './view-watcher'

export const watchProfile: ViewWatcher<'profile'> = ({ profile }, _, deliver) => {
  const source = requireSource(profile, 'profile')
  return rebuildOnChange(
    createParallelViewBuilder('profile', () => profileViewOf(source), deliver),
    source,
  )
}

async function profileViewOf(source: ProfileSource): Promise<ProfileValue> {
  // Built before anything is awaited, so that it can still be returned if the storage chat cannot
  // be read.
  const value: ProfileValue = { self: source.self(), syncEnabled: source.syncEnabled() }
  if (!value.self) return value
  try {
    const [storageChat, card] = await Promise.all([source.storageChat(), cardOf(source)])
    return { ...value, ...(storageChat && { storageChat }), ...(card && { card }) }
  } catch (error) {
    logError('[LocalClient] Служебный чат учётки не назван:')(error)
    return value
  }
}

async function cardOf(source: ProfileSource): Promise<ProfileValue['card'] | null> {
  try {
    return await source.card?.()
  } catch (error) {
    console.warn('[LocalClient] Визитка не собрана:', error)
    // Caught here because a rejection would fail the Promise.all in profileViewOf and lose the
    // storage chat as well.
    return null
  }
}

export const watchKnocks: ViewWatcher<'knocks'> = ({ knocks }, _, deliver) => {
  const source = requireSource(knocks, 'knocks')
  const stop = deliverOnChange(source, () => deliver({ knocks: source.peek() }))
  // If the refresh fails, the knocks already delivered stay on screen.
  void (async () => source.refresh())().catch((error: unknown) => logViewFailure('knocks', error))
  return stop
}

/** Delivers a single value: storage usage is measured once, when the watch starts. */
export const watchSpace: ViewWatcher<'space'> = ({ space }, _, deliver) => {
  // The flag tells an unmeasured usage from a measured zero.
  const unknown = () => deliver({ usedBytes: 0, unknown: true })
  if (space)
    space.usage().then(deliver, (error: unknown) => {
      console.warn('[LocalClient] учёт места не посчитан:', error)
      unknown()
    })
  else unknown()
  return () => {}
}

export const watchSending: ViewWatcher<'sending'> = ({ sending }, params, deliver) => {
  const source = requireSource(sending, 'sending')
  const chat = requireChat('sending', params)
  return deliverOnChange(source, () => deliver({ chatId: chat, sending: source.rows(chat) }))
}
