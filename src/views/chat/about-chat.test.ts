/*
 * Checks that a text about a chat is preceded by the chat's title only while another chat is open.
 */
import { expect, test, vi } from 'vitest'
import { fakeStores } from '@test/support/fakes/stores'
import type { ChatRow } from '@/client/contract/types'
import { ChatPanes } from '@/stores/panes'
import { aboutChat } from './about-chat'

test('names the chat of a failure only if another one is open', () => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
  const { contract } = fakeStores()
  contract.push('chats', [{ id: 'tea', title: 'Tea' } as ChatRow])
  // With 'tea' open, the text stays as it is. With 'work' open, the title comes first, between
  // invisible marks that keep its writing direction from affecting the rest.
  const told = ['tea', 'work'].map((open) => {
    ChatPanes.assign(open)
    return aboutChat('tea', 'Not sent')
  })
  expect(told).toEqual(['Not sent', '\u2068Tea\u2069: Not sent'])
})
