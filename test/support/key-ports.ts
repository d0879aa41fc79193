// Import this to give the key layer the page's database, as the app does at start-up.

import { keyPorts } from '@/keys/ports'
import { db } from '@/storage/database'
import { cacheUntilTablesChange } from '@/storage/db/watch-table'

keyPorts.fill({ database: () => db, cacheUntilTablesChange })
