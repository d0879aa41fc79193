import { COMMAND_OPTIONS } from '../contract/tables'
import type { ContractClient } from '../contract/types'

/** What the page's client says it can do. */
export const localAbilities: Pick<
  ContractClient,
  'supports' | 'supportsViewOption' | 'supportsOption'
> = {
  /** True also for views that cannot be watched here. */
  supports: () => true,
  supportsViewOption: (view, option) => view === 'timeline' && option === 'win',
  supportsOption: (command, option) => COMMAND_OPTIONS.get(command)?.includes(option) ?? false,
}
