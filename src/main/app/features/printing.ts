/*
 * Keeps the prepared prints, which are rendered with the windows' `renderPdf`, and bundles what
 * printing needs from the system. Prepared prints are disposed of at sign-out, so none is left for
 * the next user.
 */
import { programRunner } from '#platform/system/run-program.ts'
import type { PrintServices } from '../bridge/mail/reading/print-handlers.ts'
import { PreparedPrints } from '../printing/prepared-prints.ts'
import type { Core } from './core.ts'

/** Creates the services that prepare and print mails. */
export const createPrinting = ({ appWindows }: Core) => {
  const preparedPrints = new PreparedPrints(appWindows.renderPdf)
  return {
    services: {
      preparedPrints,
      printing: { print: appWindows.print, programs: programRunner, platform: process.platform },
    } satisfies Omit<PrintServices, 'fileDialogs'>,
    signOut: [{ name: 'prints', run: () => preparedPrints.disposeAll() }],
  }
}
