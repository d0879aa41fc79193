/*
 * Runs the folder draft against the real folder store, where direct store calls play the part of
 * another device. Stored changes arrive asynchronously, so the tests wait for them before they
 * save or compare.
 */
import { createPinia, setActivePinia } from 'pinia'
import { expect, onTestFinished, test } from 'vitest'
import { effectScope } from 'vue'
import { useFolderStore } from '@/stores/folders'
import { until } from '@test/support/until'
import { useFolderDraft } from './use-folder-draft'

async function editFolder(includedChatIds: string[] = []) {
  setActivePinia(createPinia())
  const store = useFolderStore()
  store.initialize()
  const scope = effectScope()
  // The scope stops first, so the draft's watcher does not react to the clean-up. Folders left
  // behind could break the next test's expectation of exactly one.
  onTestFinished(async () => {
    scope.stop()
    for (const { id } of store.userFolders) await store.deleteFolder(id)
    store.dispose()
  })
  const folder = await store.createFolder({ name: 'Work', conditions: [], includedChatIds })
  await until(() => expect(store.userFolders).toHaveLength(1))
  return { store, folder, ...scope.run(() => useFolderDraft(folder))! }
}

test('keeps what another device changes in a folder while it is edited here', async () => {
  const { store, folder, draft, save } = await editFolder()

  draft.name = 'Job'
  await store.updateFolder(folder.id, { name: 'Office', icon: '💼' })
  await store.addChatToFolder(folder.id, 'tea')
  await until(() => expect(draft).toMatchObject({ name: 'Job', includedChatIds: ['tea'] }))
  await save()
  await until(() =>
    expect(store.userFolders).toMatchObject([
      { name: 'Job', icon: '💼', includedChatIds: ['tea'] },
    ]),
  )

  // With the stored folder gone, `save` creates a new one from the draft, which still holds the
  // icon taken over earlier.
  await store.deleteFolder(folder.id)
  await until(() => expect(store.userFolders).toEqual([]))
  await save()
  await until(() => expect(store.userFolders).toMatchObject([{ name: 'Job', icon: '💼' }]))
})

test('merges the chats that two devices put into a folder or take out of it', async () => {
  const { store, folder, draft, toggleChat, save } = await editFolder(['tea', 'milk', 'salt'])

  // The draft now holds tea and honey. The store's changes below leave milk and lemon, on which
  // the local toggles are repeated: milk goes out and honey comes in, while salt is already gone.
  // That gives lemon and honey.
  for (const chat of ['milk', 'salt', 'honey']) toggleChat(chat)
  await store.removeChatFromFolder(folder.id, 'tea')
  await store.removeChatFromFolder(folder.id, 'salt')
  await store.removeChatFromFolder(folder.id, 'honey')
  await store.addChatToFolder(folder.id, 'lemon')
  await until(() => expect(draft.includedChatIds).toEqual(['lemon', 'honey']))
  // Putting honey in also takes it off the excluded list. Milk is not excluded, because toggling a
  // chat out in the draft only removes it from the included ones.
  await save()
  await until(() =>
    expect(store.userFolders).toMatchObject([
      { includedChatIds: ['lemon', 'honey'], excludedChatIds: ['tea', 'salt'] },
    ]),
  )
})
