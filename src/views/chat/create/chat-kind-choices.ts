import type { Translate } from '@/locales/refusal-words'
import type { EncryptionMode } from '@/protocol/types'
import type { Choice } from '../../controls/choice'

export type NewChatType = 'group' | 'channel' | 'direct'

export const chatTypeChoices = (t: Translate): Choice<NewChatType>[] =>
  (['group', 'channel', 'direct'] as const).map((value) => ({
    value,
    label: t(`chat.create.type_${value}`),
    testId: `chat-type-${value}`,
  }))

/** Returns the two encryption modes that a chat of the given type can be created with. */
export function accessChoices(
  type: Exclude<NewChatType, 'direct'>,
  t: Translate,
): Choice<EncryptionMode>[] {
  if (type === 'group')
    return (['basic', 'enhanced'] as const).map((value) => ({
      value,
      label: t(`chat.create.security_${value}`),
      description: t(`chat.create.security_${value}_desc`),
      testId: `security-mode-${value}`,
    }))
  // The names of the two description keys are swapped; their texts fit as they are used here.
  return [
    {
      value: 'basic',
      label: t('chat.create.channel_private'),
      description: t('chat.create.channel_public_desc'),
      testId: 'channel-mode-private',
    },
    {
      value: 'none',
      label: t('chat.create.channel_public'),
      description: t('chat.create.channel_private_desc'),
      isRisky: true,
      testId: 'channel-mode-public',
    },
  ]
}
