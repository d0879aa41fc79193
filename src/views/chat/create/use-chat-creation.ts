import { computed, reactive, shallowRef } from 'vue'
import type { CommandAnswer, NewChat, PoolEntry } from '@/client/contract/types'
import { refusalWords, type Translate } from '@/locales/refusal-words'
import { createChatBlocker } from './create-chat-form'
import { normalizeSlug, randomSlug, validateSlug } from './slug'

export const NAME_MAX_LENGTH = 100

export interface ChatCreationDeps {
  t: Translate
  pools: () => readonly PoolEntry[]
  /** Returns the id of the avatar that creates the chat. */
  creator: () => string | undefined
  createChat: (chat: NewChat) => Promise<CommandAnswer<{ chatId: string }>>
  onCreated: (chatId: string) => void
}

const emptyForm = () => ({ name: '', slug: randomSlug(), isSlugTouched: false, pickedPool: '' })

/** State and submit logic of the form for creating a group. */
export function useChatCreation({ t, pools, creator, createChat, onCreated }: ChatCreationDeps) {
  const form = reactive(emptyForm())
  /** Error message of the last attempt. Empty if there is none. */
  const error = shallowRef('')
  const isBusy = shallowRef(false)
  /** Incremented each time the form opens, so that results of an earlier submit are ignored. */
  let run = 0

  const offered = computed(() => pools().filter(({ kind }) => kind !== 'vault'))
  const pool = computed(
    () => offered.value.find(({ id }) => id === form.pickedPool) ?? offered.value[0],
  )
  /** Only a slug that the user has edited shows a validation error. */
  const slugError = computed(
    () => (form.isSlugTouched && form.slug && validateSlug(form.slug)) || '',
  )
  const blocker = computed(() =>
    createChatBlocker({
      name: form.name,
      slug: form.slug,
      slugError: slugError.value,
      poolId: pool.value?.id ?? '',
      poolCount: offered.value.length,
    }),
  )

  function begin(): void {
    run++
    Object.assign(form, emptyForm())
    error.value = ''
    isBusy.value = false
  }

  function typeName(text: string): void {
    form.name = text
    error.value = ''
  }

  function typeSlug(text: string): void {
    form.slug = normalizeSlug(text)
    form.isSlugTouched = true
  }

  async function submit(): Promise<void> {
    if (isBusy.value || blocker.value || !pool.value) return
    const creatorAvatarId = creator()
    if (form.name.length > NAME_MAX_LENGTH) error.value = t('chat.create.error_name_too_long')
    else if (!creatorAvatarId) error.value = t('chat.create.error_no_avatar')
    else await create(creatorAvatarId, pool.value.slug)
  }

  async function create(creatorAvatarId: string, poolSlug: string): Promise<void> {
    const own = run
    const name = form.name.trim()
    console.log('[CreateChatModal]', name, form.slug, poolSlug)
    isBusy.value = true
    error.value = ''
    const answer = await createChat({
      name,
      type: 'group',
      poolSlug,
      encryptionMode: 'basic',
      inviteMode: 'open',
      creatorAvatarId,
      slug: form.slug,
    }).catch((failure: unknown) => {
      console.error('Failed to create chat:', failure)
      return { ok: false as const, code: undefined, message: '' }
    })
    if (own !== run) return
    isBusy.value = false
    if (!answer.ok) return void (error.value = refusalWords(answer, t, 'chat.create.error_failed'))
    console.log('[CreateChatModal]', answer.value.chatId)
    onCreated(answer.value.chatId)
  }

  return {
    form,
    pools: offered,
    pool,
    slugError,
    blocker,
    error,
    isBusy,
    begin,
    typeName,
    typeSlug,
    submit,
  }
}
