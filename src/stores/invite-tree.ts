import {
  buildMembershipTree,
  type MembershipPeriod,
  type MembershipTreeNode,
} from '@/chat/rosters/periods'
import type { PeriodEntry } from '@/client/contract/types'

/** A membership period and its depth in the invite tree. */
export interface TreeLine {
  key: string
  period: MembershipPeriod
  depth: number
}

/** Builds the invite tree and flattens it in reading order: the creator's part, and the rest. */
export function treeLines(entries: readonly PeriodEntry[]) {
  const { root, orphans } = buildMembershipTree(entries.map(periodOf))
  return { rooted: flatten(root ? [root] : []), orphans: flatten(orphans) }
}

const periodOf = ({ from, to, invitedBy, ...rest }: PeriodEntry): MembershipPeriod => ({
  ...rest,
  from: from.getTime() * 1000,
  ...(to && { to: to.getTime() * 1000 }),
  ...(invitedBy && { inviterDid: invitedBy }),
})

/** Iterates instead of recursing, because members can make a chain of invitations of any length. */
function flatten(roots: readonly MembershipTreeNode[]): TreeLine[] {
  const lines: TreeLine[] = []
  const stack = roots.map((node) => ({ node, depth: 0 })).reverse()
  for (let next = stack.pop(); next; next = stack.pop()) {
    const { node, depth } = next
    const { period, children } = node
    lines.push({ key: `${period.did}:${period.from}`, period, depth })
    for (let at = children.length - 1; at >= 0; at--)
      stack.push({ node: children[at]!, depth: depth + 1 })
  }
  return lines
}
