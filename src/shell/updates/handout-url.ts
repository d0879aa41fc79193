import { downloadUrl, fetchAppsManifest } from './apps-manifest'

/** Where people find the packages of each kind of device. */
export const handoutAndroid = (): string => downloadUrl('android/')
export const handoutDesktop = (): string => downloadUrl('desktop/')

/** Whether the server offers packages at this address. */
export async function isHandoutServed(url: string): Promise<boolean> {
  // Most deployments offer none, and a browser would log the missing page as an error.
  if (!(await fetchAppsManifest())) return false
  try {
    return (await fetch(url, { method: 'HEAD', cache: 'no-cache' })).ok
  } catch {
    return false
  }
}

export const handoutUrl = (userAgent: string): string =>
  /Android|iPhone|iPad|iPod|Mobile/i.test(userAgent) ? handoutAndroid() : handoutDesktop()
