import { isTrustedFileWrapperUrl } from '#shared/config/platform-addresses.ts'
import { readFromMain } from './bridge.ts'

/** Whether an address names a file on the backend of this run, hosted or local. */
export const isUploadedFileUrl = (address: string | null | undefined): address is string =>
  isTrustedFileWrapperUrl(address, readFromMain(main => main.app?.getLocalFileOrigins()) ?? [])
