import { text } from 'node:stream/consumers'
import { startWebServer } from './web-server.ts'

/** Takes the reports of crashes. The application sends them where `VEDOVUD_CRASH_ADDRESS` says. */
export const startCrashServer = async () => {
  const reports: string[] = []
  const { origin } = await startWebServer((request, response) => {
    void text(request).then(report => {
      reports.push(report)
      response.end()
    })
  })
  return { reports, address: `${origin}/` }
}
