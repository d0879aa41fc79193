import type { ProfileValue } from '../../contract/types'
import type { ProfileSource } from '../deps'
import { followWith, logFailure, parallelBuilds } from './builds'
import { follow, requireChat, sourceOf, type View } from './start'

export const watchProfile: View<'profile'> = ({ profile }, _, deliver) => {
  const source = sourceOf(profile, 'profile')
  return followWith(
    parallelBuilds('profile', () => profileViewOf(source), deliver),
    source,
  )
}

async function profileViewOf(source: ProfileSource): Promise<ProfileValue> {
  const value: ProfileValue = { self: source.self(), syncEnabled: source.syncEnabled() }
  if (!value.self) return value
  try {
    const [storageChat, card] = await Promise.all([source.storageChat(), cardOf(source)])
    return { ...value, ...(storageChat && { storageChat }), ...(card && { card }) }
  } catch (error) {
    console.error('[LocalClient] Служебный чат учётки не назван:', error)
    return value
  }
}

async function cardOf(source: ProfileSource): Promise<ProfileValue['card'] | null> {
  try {
    return await source.card?.()
  } catch (error) {
    console.warn('[LocalClient] Визитка не собрана:', error)
    return null
  }
}

export const watchKnocks: View<'knocks'> = ({ knocks }, _, deliver) => {
  const source = sourceOf(knocks, 'knocks')
  const stop = follow(source, () => deliver({ knocks: source.peek() }))
  // What is known stays on screen when nothing newer can be had.
  void (async () => source.refresh())().catch((error: unknown) => logFailure('knocks', error))
  return stop
}

/** One value, counted when it is asked for. */
export const watchSpace: View<'space'> = ({ space }, _, deliver) => {
  const unknown = () => deliver({ usedBytes: 0, unknown: true })
  if (space)
    space.usage().then(deliver, (error: unknown) => {
      console.warn('[LocalClient] учёт места не посчитан:', error)
      unknown()
    })
  else unknown()
  return () => {}
}

export const watchSending: View<'sending'> = ({ sending }, params, deliver) => {
  const source = sourceOf(sending, 'sending')
  const chat = requireChat('sending', params)
  return follow(source, () => deliver({ chatId: chat, sending: source.rows(chat) }))
}
