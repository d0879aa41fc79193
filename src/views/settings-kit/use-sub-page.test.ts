/*
 * Runs `useSubPage` on the app's router with an in-memory history and judges it by the addresses
 * that result. Each test visits its starting addresses, opens or closes sub-pages, then steps back
 * to "/" to prove that closing left no extra entry behind.
 */
import { createMemoryHistory } from 'vue-router'
import { expect, it, vi } from 'vitest'
import { createApp } from 'vue'
import { createAppRouter } from '@/app/router'
import { followRouter } from '@/shell/navigation'
import { useSubPage } from './use-sub-page'

const SECTION = '/?settings=storage'

async function subPageAt(...addresses: string[]) {
  vi.spyOn(console, 'info').mockReturnValue()
  const router = createAppRouter(createMemoryHistory())
  for (const address of addresses) await router.push(address)
  followRouter(router)
  // `useRoute` and `useRouter` inject from an app, so the composable runs in the context of one
  // that is never mounted.
  const subPage = createApp({})
    .use(router)
    .runWithContext(useSubPage<'list' | 'item'>)
  const expectAddress = (address: string) =>
    vi.waitFor(() => expect(router.currentRoute.value.fullPath).toBe(address))
  return { router, subPage, expectAddress }
}

it('closes a sub-page by going back to where it was opened', async () => {
  const { router, subPage, expectAddress } = await subPageAt('/', SECTION)
  await subPage.open('list')
  await subPage.open('item', 'a')
  // Only the browser's history tells the previous address.
  router.options.history.state.back = `${SECTION}&part=list`
  await subPage.close('list')
  await expectAddress(`${SECTION}&part=list`)
  router.options.history.state.back = SECTION
  // The first call records the current route before it awaits, so the second returns at once. Two
  // steps back would end at "/".
  await Promise.all([subPage.close(), subPage.close()]) // a double press
  await expectAddress(SECTION)
  router.back()
  await expectAddress('/')
})

it('leads to the section when it closes a sub-page that has replaced another', async () => {
  const { router, subPage, expectAddress } = await subPageAt('/', SECTION)
  await subPage.open('list')
  await subPage.replace('item')
  // The item took over the list's history entry, so the entry before it is the section.
  router.options.history.state.back = SECTION
  await subPage.close()
  await expectAddress(SECTION)
  router.back()
  await expectAddress('/')
})

it('replaces the address when it closes a sub-page that a link opened', async () => {
  const { router, subPage, expectAddress } = await subPageAt('/', `${SECTION}&part=item&arg=a`)
  await subPage.close('list')
  await expectAddress(`${SECTION}&part=list`)
  await subPage.close()
  await expectAddress(SECTION)
  router.back()
  await expectAddress('/')
})
