import { fieldsOf } from '@/protocol/encoding'
import { type NodeRecord, textsOf } from '../readers'

/** What the connected node can do. */
export interface NodeAnnouncement {
  proto?: string
  views: ReadonlySet<string>
  commands: ReadonlySet<string>
  /** The options of each command and view, by its name. */
  options: ReadonlyMap<string, ReadonlySet<string>>
}

/** Returns undefined for a hello that names no views. */
export function parseNodeHello(hello: NodeRecord): NodeAnnouncement | undefined {
  const views = textsOf(hello.views).filter(Boolean)
  if (!views.length) return undefined
  const options = Object.entries(fieldsOf(hello.options)).map(
    ([name, names]): [string, ReadonlySet<string>] => [name, new Set(textsOf(names))],
  )
  return {
    ...(typeof hello.proto === 'string' && { proto: hello.proto }),
    views: new Set(views),
    commands: new Set(textsOf(hello.commands)),
    options: new Map(options),
  }
}
