/*
 * Declares the translation function as a required port of the platform code.
 */
import { definePorts, REQUIRED } from '@/base/ports'

export interface PlatformPorts {
  /** Translates a message key. */
  text: (key: string) => string
}

export const platformPorts = definePorts<PlatformPorts>('platform', { text: REQUIRED })
