import { expect, it } from 'vitest'
import { i18n } from '@/locales'
import { rowPreview } from './row-preview'

type Facts = Partial<Parameters<typeof rowPreview>[0]>

const said = { lastMessage: { kind: 'text', text: 'Tea?' }, lastMessageSenderName: 'Anna' }

it.each<[string, Facts, busy: string[], shown: string]>([
  ['a chat without messages', {}, [], 'No messages'],
  ['a group', { ...said, type: 'group' }, [], 'Anna: Tea?'],
  ['a direct chat', { ...said, type: 'direct' }, [], 'Tea?'],
  ['a row of an earlier version', { lastMessagePreview: 'Tea?' }, [], 'Tea?'],
  ['a forward', { lastMessage: { ...said.lastMessage, forwarded: true } }, [], '↩ Tea?'],
  ['one who writes', said, ['Anna'], 'Anna typing…'],
  ['two who write', said, ['Anna', 'Boris'], 'Anna, Boris are typing…'],
  ['four who write', said, ['Anna', 'B', 'C', 'D'], 'Anna and 3 more are typing…'],
  [
    'a chat that is not complete',
    { ...said, assemblyMissing: 'genesis' },
    ['Anna'],
    'Chat is not assembled yet',
  ],
])('says of %s what matters most', (_, facts, busy, shown) => {
  const chat = { type: 'group', lastMessagePreview: '', ...facts }
  const { sender, isForwarded, text } = rowPreview(chat, busy, i18n.global.t)
  expect(`${sender ? `${sender}: ` : ''}${isForwarded ? '↩ ' : ''}${text}`).toBe(shown)
})
