/*
 * Measures the settings beside a main screen with 1,000 chats: opening the privacy section,
 * flipping a switch, and the rows that render again when a setting changes from outside. The setup
 * creates the identity first, because the stored chats and the main screen need it, and fills the
 * account port before mounting. The measures share one page and one database, so each first brings
 * the page into the state it needs.
 */
import '@ionic/vue/css/core.css'
import '@/styles/colours.css'
import '@/styles/base.css'
import '@/styles/buttons.css'
import '@/styles/rows.css'
import { Dexie } from 'dexie'
import { createApp, h, isVNode, type VNode } from 'vue'
import { currentIdentity, localUser } from '@/account/current-user'
import { adoptSettings } from '@/account/device-owner'
import { createAvatar } from '@/account/identity/create-avatar'
import { initialize } from '@/account/identity/identities'
import { translate } from '@/locales'
import { navigate } from '@/shell/navigation'
import { db } from '@/storage/database'
import { storagePorts } from '@/storage/ports'
import RadioGroup from '@/views/settings-kit/RadioGroup.vue'
import SettingsCard from '@/views/settings-kit/SettingsCard.vue'
import SwitchRow from '@/views/settings-kit/SwitchRow.vue'
import { bench } from '../bench'
import { nextFrame, untilDrawn } from '../support/frame-timing'
import { emptyChat, mountMainScreen, storeReadChat } from '../support/main-screen'

const CHATS = 1000
const OPEN_CHAT = 'dev:tea:2NEpo7TZRRrL'
/**
 * Matches chat rows by the first attribute and message rows by the second.
 */
const ROW = '[data-chat-id], [data-slot]'

await initialize()
await createAvatar('Anna')
const me = currentIdentity()!
const userId = localUser()!.id
// 999 empty chats and the open one below make 1,000.
await db.chats.bulkPut(
  Array.from({ length: CHATS - 1 }, (_, at) => emptyChat(`dev:chat-${at}:2NEpo7TZRRrL`)),
)
await storeReadChat(OPEN_CHAT, me, 100)
storagePorts.fill({ account: { localUser, adoptSettings } })
const { root } = await mountMainScreen(me, OPEN_CHAT)

/** The same database opened with plain Dexie, for the baseline. */
const plain = await new Dexie(db.name, { cache: 'disabled' }).open()

const find = (testId: string) => document.querySelector<HTMLElement>(`[data-testid=${testId}]`)

/**
 * Brings a section on screen without timing it. It returns once the section's element exists.
 */
async function showSection(section: 'language' | 'privacy'): Promise<void> {
  await untilDrawn(
    () => navigate({ type: 'open-settings', section }),
    () => find(`${section}-section`) !== null,
  )
}

/** Renders as many cards, radios and switches as the privacy page has, with texts as long. */
function privacyControls(): VNode[] {
  const title = translate('profile.sync.cross_device')
  const description = translate('profile.privacy.no_cross_chat_dedup_desc')
  const options = ['full', 'hidden', 'economy'].map((value) => ({
    value,
    label: translate(`profile.privacy.mode_${value}`),
    description: translate(`profile.privacy.mode_${value}_desc`),
  }))
  // A function, because a Vue node may stand in only one place of the tree: each card has to get a
  // node of its own.
  const switchRow = () => h(SwitchRow, { modelValue: true, title, description })
  return [
    h(SettingsCard, { title }, () => h(RadioGroup, { options, modelValue: 'full' })),
    ...Array.from({ length: 5 }, () => h(SettingsCard, { title }, switchRow)),
    h(SettingsCard, { title, hint: description }),
  ]
}

/** Returns the render result of each component inside a row. A re-render replaces that result. */
function rowRenders(node: unknown): VNode[] {
  // Text and empty children are no nodes and end the search here.
  if (!isVNode(node)) return []
  const rendered = node.component?.subTree
  // Plain elements and fragments have no render result of their own, so only their children are
  // searched.
  if (!rendered) return Array.isArray(node.children) ? node.children.flatMap(rowRenders) : []
  // `closest` also matches the element itself, so a row's own component counts. A component that
  // renders a fragment starts with a text node and is left out, but the components inside it are
  // still visited.
  const isInRow = rendered.el instanceof Element && rendered.el.closest(ROW) !== null
  return [...(isInRow ? [rendered] : []), ...rowRenders(rendered)]
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'a press on the loaded privacy section until it is drawn, 1,000 chats',
      atMost: 2,
      async bare() {
        const page = document.body.appendChild(document.createElement('div'))
        const controls = createApp(privacyControls)
        // Hides the main screen while the plain controls are drawn. It has to be shown again
        // below, since the other measures use it.
        root.hidden = true
        const figure = await untilDrawn(() => controls.mount(page))
        controls.unmount()
        page.remove()
        root.hidden = false
        return figure
      },
      async ours() {
        // The first visit loads the privacy section, and the second moves away from it, so the
        // timed press has to draw it again but not load it.
        await showSection('privacy')
        await showSection('language')
        return untilDrawn(
          () => find('settings-nav-privacy')?.click(),
          () => find('privacy-section') !== null,
        )
      },
    },
    {
      name: 'a switch until it is stored and shown',
      atMost: 2,
      bare() {
        const users = plain.table<object>('localUsers')
        let isStored = false
        // Reads the user and writes the same data back within one transaction. `isStored` turns
        // true only when that transaction has completed.
        const rewrite = async () => users.put({ ...(await users.get(userId)) })
        return untilDrawn(
          () => plain.transaction('rw', users, rewrite).then(() => (isStored = true)),
          () => isStored,
        )
      },
      async ours() {
        await showSection('privacy')
        const toggle = find('tell-blocked-toggle')!
        // The switch keeps its new state after a run, so the wait is for any change from this
        // value, not for a fixed one.
        const before = toggle.ariaChecked
        return untilDrawn(
          () => toggle.click(),
          () => toggle.ariaChecked !== before,
        )
      },
    },
    {
      name: 'chat and message rows re-rendered when another tab flips a switch',
      atMost: 0,
      unit: 'components',
      async ours() {
        await untilDrawn(
          () => navigate({ type: 'close-settings' }),
          () => document.querySelector('[role=log][aria-busy=false] [data-slot]') !== null,
        )
        // Sixty frames are about one second at 60 Hz. Rows still rendering after this point would
        // be counted as caused by the setting.
        for (let frame = 0; frame < 60; frame++) await nextFrame() // The timeline settles.
        // Vue keeps the root of the rendered tree on the container.
        const renders = () => rowRenders(Reflect.get(root, '_vnode'))
        const before = new Set(renders())
        // With no rows the count would be 0, and the measure would pass without having checked
        // anything.
        if (!before.size) throw new Error('No rows are on screen')
        // The opposite of the current value, so each run makes a real change.
        const isOn = !localUser()?.settings.askBeforeKeySharing
        // This page learns of the change only through the database, as it does from another tab.
        await untilDrawn(
          () => db.updateLocalUserSettings(userId, { askBeforeKeySharing: isOn }),
          () => localUser()?.settings.askBeforeKeySharing === isOn,
        )
        // Render results are compared by identity. A row component mounted in the meantime counts
        // as well, as its result is also new.
        return renders().filter((render) => !before.has(render)).length
      },
    },
  ],
})
