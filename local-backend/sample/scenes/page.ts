/*
 * Stores a sample HTML file and returns its address as the result of a tool call. The private
 * prefix of the storage address is exchanged for this server's origin and wrapper path, which
 * turns it into a web address.
 */
import type { Scene } from '../../agent/scene.ts'
import { FILE_WRAPPER_PATH, PRIVATE_URL_PREFIX, storeAsFile } from '../../mail/files.ts'
import { attachedFile } from '../sample-files.ts'

const FILE = 'Sign at the bridge.html'
const PUBLISH_MS = 1200

/** Shows a web page that the agent has published. */
const page: Scene = {
  name: 'page',
  async play(agent) {
    await agent.say('I make a page of the sign that hangs at the bridge.')
    await agent.callTool('create_html', { file_name: FILE }, async () => {
      await agent.wait(PUBLISH_MS)
      const { storageUrl = '' } = storeAsFile(agent.store, attachedFile(FILE))
      const address = storageUrl.replace(PRIVATE_URL_PREFIX, agent.origin + FILE_WRAPPER_PATH)
      return JSON.stringify({ html_url: address, file_name: FILE, title: 'Sign at the bridge' })
    })
    await agent.say('Whoever has the address can read it.')
  },
}

export default page
