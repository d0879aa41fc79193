import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import { localUser } from '@/account/current-user'
import { definePorts, REQUIRED } from '@/base/ports'
import type { ReclaimOptions, SpaceView, SpaceViewSource } from '@/files/space/types'
import { getStorageBridge } from '@/platform/native/storage'
import { canonicalJson, isRecord } from '@/protocol/encoding'
import { changeSettings } from '@/storage/settings/actions'
import { DEFAULT_STORAGE_LIMITS } from '@/storage/settings/registry'
import { adoptLegacyLimit, budgetChoices, shouldAskBudget } from './space-budget'
import { useBusy } from './use-busy'

export const spaceStorePorts = definePorts<{
  /** Loads the engine and returns the source for whatever holds this device's chunks. */
  loadSource(budget: () => number | null): Promise<SpaceViewSource>
}>('space store', { loadSource: REQUIRED })

/** How much room chat files take, how to free it, and whether to ask the user for a budget. */
export const useSpaceStore = defineStore('space', () => {
  const view = shallowRef<SpaceView | null>(null)
  /** Whether the budget sheet is open. */
  const asking = ref(false)
  /**
   * The bytes that the user's last attempt to free space left, because a chat's rule keeps them, or nobody in
   * one of the chats that use them confirmed to have them.
   */
  const keptBytes = ref(0)
  /** Whether the last attempt has shown that what others had cannot be freed now. */
  const isKept = computed(() => keptBytes.value > 0 && view.value?.recoverable === keptBytes.value)
  const { busy, whileBusy } = useBusy()

  const source = () =>
    spaceStorePorts.get().loadSource(() => asNumber(settings().spaceBudgetBytes) ?? null)

  /** Measures the space. If that fails, it returns null and `view` keeps its last value. */
  async function load(): Promise<SpaceView | null> {
    try {
      return (view.value = await whileBusy(async () => (await source()).view()))
    } catch (error) {
      console.warn('[Space] Не посчитать место:', error)
      return null
    }
  }

  /** Frees space, then measures again: a failed attempt may have freed some too. */
  const free = <Result>(work: (source: SpaceViewSource) => Promise<Result>) =>
    whileBusy(() => source().then(work).finally(load))

  async function onlyHereByChat() {
    try {
      return await (await source()).onlyHereByChat()
    } catch (error) {
      console.warn('[Space] Не посчитать единственные копии:', error)
      return []
    }
  }

  /** Looks for copies of the files that seem to exist only here, and measures again if there are any. */
  async function findCopies(): Promise<void> {
    await (await source()).findCopies?.(() => void load())
  }

  /** Returns how many bytes nobody else confirms to have, of one chat or of all, and 0 if nobody can be asked. */
  const unconfirmedBytes = async (chat?: string): Promise<number> =>
    (await (await source()).unconfirmedBytes?.(chat)) ?? 0

  /** Saves the budget, or null for no limit. Either way the user is not asked again. */
  async function setBudget(bytes: number | null): Promise<void> {
    await changeSettings({ spaceBudgetBytes: bytes ?? undefined, spaceBudgetAsked: true })
    try {
      await getStorageBridge()?.budget(bytes)
    } catch {
      // The budget is saved even if the shell cannot be told.
    }
    await load()
  }

  async function postpone(): Promise<void> {
    // Closed first, so that the sheet and this flag agree even if the save fails.
    asking.value = false
    await changeSettings({
      spaceBudgetPostponedAt: Date.now(),
      spaceBudgetPostponedUsage: view.value?.usage ?? 0,
    })
  }

  async function adoptOldLimit(): Promise<void> {
    const { spaceBudgetAsked, storageLimits } = settings()
    if (spaceBudgetAsked || !isRecord(storageLimits)) return
    // Every user starts with a limit of zero. Taking that for an answer would mean nobody is asked.
    const isUntouched =
      !localUser()?.settingsStamps?.storageLimits &&
      canonicalJson(storageLimits) === canonicalJson(DEFAULT_STORAGE_LIMITS)
    if (isUntouched) return
    const { budget, asked } = adoptLegacyLimit(asNumber(storageLimits.maxStorageBytes))
    if (asked) await setBudget(budget)
  }

  /** Opens the sheet that asks for a storage limit, if it is due. Returns whether it is open. */
  async function maybeAsk(): Promise<boolean> {
    if (asking.value) return true
    await adoptOldLimit()
    const space = await load()
    if (!space) return false
    const { spaceBudgetAsked, spaceBudgetPostponedAt, spaceBudgetPostponedUsage } = settings()
    return (asking.value = shouldAskBudget({
      usage: space.usage,
      budget: space.budget,
      asked: Boolean(spaceBudgetAsked),
      postponedAt: asNumber(spaceBudgetPostponedAt),
      postponedAtUsage: asNumber(spaceBudgetPostponedUsage),
      now: Date.now(),
    }))
  }

  return {
    view,
    busy,
    asking,
    keptBytes,
    isKept,
    load,
    reclaim: (bytes: number, options?: ReclaimOptions) =>
      free((space) => space.reclaim(bytes, options)),
    dropOnlyHere: (chat: string) => free((space) => space.dropOnlyHere(chat)),
    onlyHereByChat,
    findCopies,
    unconfirmedBytes,
    setBudget,
    postpone,
    adoptOldLimit,
    maybeAsk,
    choices: () => budgetChoices(view.value?.usage ?? 0, view.value?.free ?? 0),
  }
})

const settings = (): Record<string, unknown> => localUser()?.settings ?? {}
const asNumber = (value: unknown) => (typeof value === 'number' ? value : undefined)
