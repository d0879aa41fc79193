import { logError } from '@/base/errors'
import type { FileRequest } from '../../../messages/component-types'

/** Carries out a file action and reports its result in a toast. The actions load at first use. */
export const requestFileAction = (request: FileRequest): Promise<void> =>
  import('./run-file-action')
    .then(({ runFileAction }) => runFileAction(request))
    .catch(logError('[FileActions] An action did not run:'))
