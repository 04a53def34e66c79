import { isTrustedFileWrapperUrl } from '#shared/config/platform-addresses.ts'
import { readFromMain } from './bridge.ts'

export const getLocalFileOrigins = (): readonly string[] =>
  readFromMain(main => main.app?.getLocalFileOrigins()) ?? []

/** Whether an address names a file on the backend of this run, hosted or local. */
export const isUploadedFileUrl = (address: string | null | undefined): address is string =>
  isTrustedFileWrapperUrl(address, getLocalFileOrigins())

/** Whether an address may go into what is sent or kept: only the local backend may do without https. */
export const isSecureFileUrl = (url: URL): boolean =>
  isUploadedFileUrl(url.href) && (url.protocol === 'https:' || getLocalFileOrigins().includes(url.origin))
