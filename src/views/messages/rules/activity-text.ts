/*
 * Picks a translation key by how many members are active and, for one or two, by what they do; the
 * wording itself comes from `translate`.
 */
import type { MemberActivity } from '@/chat/signals/activity'

type Translate = (key: string, named: Record<string, unknown>, plural?: number) => string

/** Returns the status text shown under a chat's title, such as "Anna is typing". */
export function activityText(
  activities: readonly Pick<MemberActivity, 'senderName' | 'activity'>[],
  translate: Translate,
): string {
  const [first, second, ...more] = activities
  if (!first) return ''
  const name = first.senderName
  if (!second) return translate(`activity.${first.activity}_one`, { name })
  // Counts the members besides the named one: three active members give 2, which also selects the
  // plural form.
  const count = activities.length - 1
  if (more.length) return translate('activity.active_many', { name, count }, count)
  const isTyping = first.activity === 'typing' && second.activity === 'typing'
  const key = isTyping ? 'activity.typing_two' : 'activity.active_two'
  return translate(key, { a: name, b: second.senderName })
}
