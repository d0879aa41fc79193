/*
 * Times the contacts tab from setting the user until the first row is on the page, with 2,000
 * contacts stored. The top level writes the identity and the rows once; each run then mounts the
 * list in a new app and takes it down again. The baseline reads the same rows with one query and
 * draws three texts for each as plain elements, so both figures contain a read and a drawing.
 */
import '@ionic/vue/css/core.css'
import '@/styles/colours.css'
import '@/styles/base.css'
import '@/styles/buttons.css'
import { IonApp, IonicVue } from '@ionic/vue'
import { createApp, h } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { setCurrentIdentity } from '@/account/current-user'
import { db } from '@/storage/database'
import type { ContactRow } from '@/storage/schema'
import ContactsList from '@/views/contacts/ContactsList.vue'
import { makeIdentity } from '@test/support/identity'
import { fakeStores } from '@test/support/fakes/stores'
import { bench } from '../bench'
import { drawPlain, plainElement } from '../support/drawing'
import { untilDrawn } from '../support/frame-timing'

const CONTACTS = 2000

const me = await makeIdentity(db, 'anna')
const localUserId = me.id
await db.contacts.bulkPut(
  Array.from({ length: CONTACTS }, (_, at): ContactRow => ({
    id: `contact-${at}`,
    localUserId,
    avatarDid: `did:kiv:avatar-2NEpo7TZRRrLZSi2U${at}`,
    lastKnownName: `Boris ${at}`,
    group: 'other',
    publicKeys: [],
    addedAt: new Date(at),
    commonChats: ['dev:tea:2NEpo7TZRRrL'],
  })),
)
const { pinia } = fakeStores()
const router = createRouter({
  history: createMemoryHistory(),
  routes: [{ path: '/', component: IonApp }],
})

/** Opens the tab of a user whose contacts have not been read yet. */
async function openTab(): Promise<number> {
  // Every run has to start without a user, so that setting the identity inside the timed step
  // below is a real change.
  setCurrentIdentity(null)
  const column = document.body.appendChild(document.createElement('main'))
  column.style.cssText = 'position: fixed; inset: 0 auto 0 0; display: flex; width: 360px'
  const app = createApp(() => h(IonApp, () => h(ContactsList, { query: '' })))
    .use(pinia)
    .use(router)
    .use(IonicVue, { mode: 'ios' })
  const taken = await untilDrawn(
    () => {
      setCurrentIdentity(me)
      app.mount(column)
    },
    () => column.querySelector('[data-testid=contact-row]') !== null,
  )
  // The app is unmounted while its column still exists, and no list of this run is left mounted
  // during the next one.
  app.unmount()
  column.remove()
  return taken
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: `opening the tab of ${CONTACTS} contacts`,
      atMost: 3,
      async bare() {
        // The drawing starts only when all rows are in memory, so the two durations do not overlap
        // and can be added.
        const start = performance.now()
        const contacts = await db.contacts.where({ localUserId }).toArray()
        const read = performance.now() - start
        const drawn = await drawPlain(() =>
          contacts.map(({ lastKnownName, group }) =>
            plainElement('button', [lastKnownName, group, '1 chat']),
          ),
        )
        return read + drawn
      },
      ours: openTab,
    },
  ],
})
