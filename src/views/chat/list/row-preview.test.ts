import { expect, it } from 'vitest'
import { i18n } from '@/locales'
import { rowPreview } from './row-preview'

type Facts = Partial<Parameters<typeof rowPreview>[0]>

const said = { lastMessage: { kind: 'text', text: 'Tea?' }, lastMessageSenderName: 'Anna' }

it.each<[string, Facts, busy: string[], shown: string]>([
  ['a chat without messages', {}, [], 'No messages'],
  ['a group', { ...said, type: 'group' }, [], 'Anna: Tea?'],
  ['a direct chat', { ...said, type: 'direct' }, [], 'Tea?'],
  ['a row stored by an older version', { lastMessagePreview: 'Tea?' }, [], 'Tea?'],
  ['a forward', { lastMessage: { ...said.lastMessage, forwarded: true } }, [], '↩ Tea?'],
  ['one member typing', said, ['Anna'], 'Anna typing…'],
  ['two members typing', said, ['Anna', 'Boris'], 'Anna, Boris are typing…'],
  ['four members typing', said, ['Anna', 'B', 'C', 'D'], 'Anna and 3 more are typing…'],
  [
    'a chat whose genesis is missing',
    { ...said, assemblyMissing: 'genesis' },
    ['Anna'],
    'Chat is not assembled yet',
  ],
])('rowPreview builds the preview text for %s', (_, facts, busy, shown) => {
  const chat = { type: 'group', lastMessagePreview: '', ...facts }
  const { sender, isForwarded, text } = rowPreview(chat, busy, i18n.global.t)
  expect(`${sender ? `${sender}: ` : ''}${isForwarded ? '↩ ' : ''}${text}`).toBe(shown)
})
