import { COMMAND_OPTIONS } from '../contract/tables'
import type { CommandName, ContractClient, ViewName } from '../contract/types'

/** What only a local node offers. In the page, these views throw and these commands are refused. */
const NODE_ONLY: ReadonlySet<ViewName | CommandName> = new Set([
  'activity',
  'folders',
  'keepers',
  'downloads',
  'queue',
  'history.fetch',
  'file.sendInPlace',
  'file.hashAt',
  'media.describeAt',
  'file.open',
  'upload.begin',
  'autodownload.set',
  'device.front',
  'guard.background',
  'folder.link',
  'folder.update',
  'folder.unlink',
  'folder.run',
  'queue.start',
  'queue.next',
  'queue.at',
  'queue.mode',
  'queue.stop',
  'keeper.invite',
])

/** The capabilities of the in-page client, which are known without loading it. */
export const localCapabilities: Pick<
  ContractClient,
  'supports' | 'supportsViewOption' | 'supportsOption' | 'onAnnounced'
> = {
  supports: (name) => !NODE_ONLY.has(name),
  supportsViewOption: (view, option) => view === 'timeline' && option === 'win',
  supportsOption: (command, option) => COMMAND_OPTIONS.get(command)?.includes(option) ?? false,
  onAnnounced(listener) {
    listener()
    return () => {}
  },
}
