import type { ChunkStore } from '@/storage/chunk-store'
import { chunksBridge } from '../shell/desktop'
import { blobChunksPlugin, deviceFileUrl } from '../shell/phone'
import { BridgeChunkStore } from './bridge-chunk-store'
import { MigratingChunkStore } from './migrating-chunk-store'
import { NativeChunkStore } from './native-chunk-store'

/** Returns the store for this device: the shell's disk if there is one, otherwise the database. */
export function chooseChunkStore(inDatabase: ChunkStore): ChunkStore {
  const disk = diskChunkStore()
  return disk ? new MigratingChunkStore(disk, inDatabase) : inDatabase
}

function diskChunkStore(): ChunkStore | undefined {
  const bridge = chunksBridge()
  if (bridge) return new BridgeChunkStore(bridge)
  const plugin = blobChunksPlugin()
  return plugin && new NativeChunkStore(plugin, deviceFileUrl)
}
