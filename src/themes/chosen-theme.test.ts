/*
 * Plays through a theme choice whose recording never finishes, and checks which recorded keys are
 * applied afterwards. The database write is held up and applying is only observed, so the settled
 * keys in localStorage decide the outcome.
 */
import { expect, it, vi } from 'vitest'
import { localUser } from '@/account/current-user'
import { adoptSettings } from '@/account/device-owner'
import { initialize } from '@/account/identity/identities'
import { db } from '@/storage/database'
import { storagePorts } from '@/storage/ports'
import { MemoryStorage } from '@test/support/memory-storage'
import { until } from '@test/support/until'

it('keeps a theme if the page is left before the choice was recorded, until another is recorded', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  // Without a snapshot no key counts as settled, and "dark" would be applied below.
  localStorage.setItem('kiv.theme', JSON.stringify({ id: 'light', base: 'light' }))
  const { applyChosenTheme, noteThemeChoice } = await import('./chosen-theme')
  const { themeService } = await import('./theme-service')
  const apply = vi.spyOn(themeService, 'applyById').mockResolvedValue(true)
  storagePorts.fill({ account: { localUser, adoptSettings } })
  await initialize()
  adoptSettings({ themeKey: 'dark' })

  // Never resolves, like a page left in mid-write, so both the old and the new key stay settled.
  const store = vi.spyOn(db, 'updateLocalUserSettings').mockReturnValue(new Promise(() => {}))
  void noteThemeChoice()
  await until(() => expect(store).toHaveBeenCalled())

  // The next page applies what is recorded.
  await applyChosenTheme('dark')
  expect(apply).not.toHaveBeenCalled()
  // Meeting "dark" again settled that key alone, so "light" now counts as a newer choice.
  await applyChosenTheme('light')
  expect(apply).toHaveBeenCalledWith('light')
})
