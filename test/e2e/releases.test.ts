/*
 * Drives the app in a browser through code that fails to load and through a lost network, and
 * checks what the user is told and what works afterwards. The tests first let the app load, then
 * break it with a route or by taking the browser context offline, and undo that before they check
 * the recovery. Routes and the offline state belong to the context, so they outlast a reload until
 * they are lifted. Event listeners are created before the action that triggers them, because
 * Playwright does not replay past events.
 */
import { expect } from 'vitest'
import { DESKTOP, PHONE, test } from './support/screens'

test('a page whose code is gone reloads once, then says so, and offers to reload', async ({
  visitor,
}) => {
  const anna = await visitor('Anna', DESKTOP)
  const gone = /assets\/NotificationsPage-.*\.js/
  await anna.context.route(gone, (route) => route.fulfill({ status: 404 }))
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  await anna.see('message-input').fill('A draft')

  // Counting starts after the first visit, so the expected 1 is the automatic reload alone: 0
  // would mean that nothing was retried, and 2 that the page keeps reloading.
  let loads = 0
  anna.page.on('load', () => loads++)
  await anna.see('sidebar-tab-settings').click()
  await anna.see('settings-nav-notifications').click()
  const notice = anna.page.locator('ion-toast')
  await notice.getByText('Part of the app could not be loaded.').waitFor()
  expect(loads).toBe(1)

  // The route has to go before the click, or the reload would get the 404 again.
  await anna.context.unroute(gone)
  await notice.getByRole('button', { name: 'Reload' }).click()
  // No settings entry is clicked again, so the reload has to come back to the page that failed to
  // open.
  await anna.see('push-settings-card').waitFor()
  await anna.see('sidebar-tab-chats').click()
  await anna.choose('Tea')
  expect(await anna.see('message-input').inputValue()).toBe('A draft')
})

test('says that messaging did not load while offline, and recovers once the network is back', async ({
  visitor,
}) => {
  const anna = await visitor('Anna', DESKTOP)
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')

  const messaging = /assets\/services-.*\.js/
  await anna.context.route(messaging, async (route) => {
    // The document itself must still load, so the network goes down only when this script is
    // requested. It is down before the abort, so the page is already offline when it sees the
    // failure.
    await anna.context.setOffline(true)
    await route.abort()
  })
  await anna.page.goto('/')
  await anna.see('messaging-reload').click()
  // count() does not wait. The click above has already waited for the failure to show.
  expect(await anna.see('pool-welcome').count()).toBe(0)
  // The chat list can appear even before the page reloads.
  const isReloaded = anna.page.waitForEvent('load')
  // Lifted while still offline: a page that reloads as soon as the network returns would otherwise
  // run the handler and be cut off again.
  await anna.context.unroute(messaging)
  await anna.context.setOffline(false)
  await isReloaded
  await anna.choose('Tea')
})

test('reads an invite once the network is back, if it was lost on the landing page', async ({
  visitor,
}) => {
  const [anna, boris] = await Promise.all([visitor('Anna', DESKTOP), visitor('Boris', PHONE)])
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  const isEngineLoaded = boris.page.waitForEvent('console', (line) =>
    line.text().includes('Connected to all pools'),
  )
  await boris.page.goto(await anna.copyLink())
  // Going offline before this line appears could lose the engine's own code instead of the later
  // script that this test is about.
  await isEngineLoaded
  await boris.context.setOffline(true)
  const isLost = boris.page.waitForEvent('requestfailed', (it) => /command-wiring/.test(it.url()))
  await boris.see('continue-in-browser-button').click()
  await isLost
  await boris.context.setOffline(false)
  // The link is not opened a second time, so the invite has to survive from the landing page.
  await boris.createIdentity()
  await boris.isIn('Tea')
})

test('during an outage the settings and dialogs open; a dialog that cannot says so and stays closed afterwards', async ({
  visitor,
}) => {
  const anna = await visitor('Anna', DESKTOP)
  const code = /assets\/(ChatInfoModal|MessagePopups)-.*\.js/
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  await anna.say('Hello')
  await anna.page.waitForFunction(() => localStorage.getItem('kiv.dialogs-loaded'))
  await anna.context.setOffline(true)
  await anna.see('sidebar-tab-settings').click()
  await anna.see('settings-nav-storage').click()
  await anna.see('storage-data-section').waitFor()
  await anna.see('settings-nav-sound').click()
  await anna.see('ringtone-file-input').setInputFiles('test/fixtures/media/tune.opus')
  await anna.page.locator('ion-toast').getByText('Ringtone: tune.opus').waitFor()
  await anna.see('sidebar-tab-chats').click()
  await anna.see('sidebar-join-by-link').click()
  await anna.see('join-by-link-input').fill('https://kiv.example/invite/locked?enc=AAAA')
  await anna.see('join-by-link-submit').click()
  await anna.see('invite-password').waitFor()
  await anna.see('leave-invite-button').click()
  await anna.choose('Tea')
  await anna.see('chat-call').click()
  // The page may not know yet that its connection is lost.
  const reason = /Call did not start: No (connection|answer)/
  await anna.page.locator('ion-toast').getByText(reason).waitFor()
  await anna.see('chat-title').click()
  await anna.see('chat-info-modal').waitFor()

  await anna.context.setOffline(false)
  // The network is back, but these two files stay unreachable, so the rest of the page loads and
  // only the dialogs lack their code.
  await anna.context.route(code, (route) => route.abort())
  const warning = anna.page.waitForResponse(/assets\/toast-overlay-/)
  await anna.page.reload()
  await anna.message('Hello').waitFor()
  // The warning also needs the modules that its code imports.
  await anna.page.evaluate(`import('${(await warning).url()}').then(() => {})`)
  await anna.context.setOffline(true)
  const isRefused = anna.page.waitForEvent('console', (line) => /lazyDialog/.test(line.text()))
  await anna.see('chat-title').click()
  await anna.page.locator('ion-toast').getByText('Part of the app could not be loaded.').waitFor()
  await isRefused
  // Created only after the first refusal has been logged, so that one line cannot count for both
  // dialogs.
  const isMenuRefused = anna.page.waitForEvent('console', (line) => /lazyDialog/.test(line.text()))
  await anna.message('Hello').click({ button: 'right' })
  await isMenuRefused
  await anna.context.unroute(code)
  await anna.context.setOffline(false)
  // With the route lifted, the dialogs could load now. Waiting for the connection gives a late one
  // time to open before the counts, which do not wait.
  await anna.see('chat-subtitle').getByText('1 of 1').waitFor()
  for (const id of ['chat-info-modal', 'context-menu-overlay'])
    expect(await anna.see(id).count()).toBe(0)
})
