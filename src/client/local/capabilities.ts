import { COMMAND_OPTIONS } from '../contract/tables'
import type { ContractClient } from '../contract/types'

/** The capabilities of the in-page client. */
export const localCapabilities: Pick<
  ContractClient,
  'supports' | 'supportsViewOption' | 'supportsOption'
> = {
  /** Returns true even for views that throw when watched in the page. */
  supports: () => true,
  supportsViewOption: (view, option) => view === 'timeline' && option === 'win',
  supportsOption: (command, option) => COMMAND_OPTIONS.get(command)?.includes(option) ?? false,
}
