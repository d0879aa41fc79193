import { createPinia, setActivePinia } from 'pinia'
import { expect, onTestFinished, test } from 'vitest'
import { effectScope } from 'vue'
import { useFolderStore } from '@/stores/folders'
import { until } from '@test/support/until'
import { useFolderDraft } from './use-folder-draft'

test('keeps what another device changes in a folder while it is edited here', async () => {
  setActivePinia(createPinia())
  const store = useFolderStore()
  store.initialize()
  const scope = effectScope()
  onTestFinished(() => {
    scope.stop()
    store.dispose()
  })
  const folder = await store.createFolder({ name: 'Work', conditions: [] })
  await until(() => expect(store.userFolders).toHaveLength(1))
  const { draft, save } = scope.run(() => useFolderDraft(folder))!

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

  await store.deleteFolder(folder.id)
  await until(() => expect(store.userFolders).toEqual([]))
  await save()
  await until(() => expect(store.userFolders).toMatchObject([{ name: 'Job', icon: '💼' }]))
})
