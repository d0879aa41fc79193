/** Marks a port that its module cannot work without. Reading it before it is filled throws. */
export const REQUIRED = Symbol('required port')

/**
 * A port whose type includes null is optional and starts as null; any other is `REQUIRED`.
 * There is no way to declare a default, so a missing feature cannot pass for a working one.
 */
type PortDeclaration<Ports> = {
  [Name in keyof Ports]: null extends Ports[Name] ? null : typeof REQUIRED
}

export interface PortRegistry<Ports> {
  /** Returns the page's ports. Call it at each use: a later `fill` replaces the object. */
  get: () => Readonly<Ports>
  /** Fills some of the page's ports and leaves the others as they are. */
  fill(ports: Partial<Ports>): void
  /** Returns a set that is independent of the page's, for running several clients in one process. */
  create(ports: Partial<Ports>): Readonly<Ports>
}

export class UnfilledPortError extends Error {
  override name = 'UnfilledPortError'
}

/** Declares the calls that a module makes to higher layers. The files in `app/` fill them. */
export function definePorts<Ports extends object>(
  owner: string,
  declaration: PortDeclaration<Ports>,
): PortRegistry<Ports> {
  function create(filled: Partial<Ports>): Ports {
    const ports = { ...declaration, ...filled }
    for (const [name, port] of Object.entries(ports)) {
      if (port !== REQUIRED) continue
      Object.defineProperty(ports, name, {
        // Copying or printing the set must not throw.
        enumerable: false,
        get() {
          throw new UnfilledPortError(`The ${owner} port "${name}" has not been filled`)
        },
      })
    }
    // Every REQUIRED marker has been replaced above.
    return ports as Ports
  }

  let current = create({})
  return {
    get: () => current,
    fill: (ports) => void (current = create({ ...current, ...ports })),
    create,
  }
}
