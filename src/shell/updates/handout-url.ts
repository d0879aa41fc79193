import { downloadUrl } from './apps-manifest'

/** Where people find the packages of each kind of device. */
export const handoutAndroid = (): string => downloadUrl('android/')
export const handoutDesktop = (): string => downloadUrl('desktop/')

export const handoutUrl = (userAgent: string): string =>
  /Android|iPhone|iPad|iPod|Mobile/i.test(userAgent) ? handoutAndroid() : handoutDesktop()
