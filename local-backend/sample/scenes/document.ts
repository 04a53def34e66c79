/*
 * Writes a handbook as a file and then renders it, with a short pause that stands for the
 * rendering time. The file is saved inside the first tool call, so it exists before the second one
 * names its folder.
 */
import type { Scene } from '../../agent/scene.ts'
import { bridgeHandbook, renderedHandbook } from '../agent/bridge-handbook.ts'

const RENDER_MS = 1500

/** Delivers a document with three pages. */
const paper: Scene = {
  name: 'document',
  async play(agent) {
    const handbook = bridgeHandbook()
    // The first part of the path names the document: "a/b.html" would give "a".
    const [folder = ''] = handbook.path.split('/')
    await agent.say('I put the care of the bridge on three pages.')
    await agent.callTool('write', { filePath: handbook.path, content: handbook.content }, () => {
      agent.save([handbook])
      return 'Wrote the file.'
    })
    await agent.callTool('render_doc', { doc: folder }, async () => {
      await agent.wait(RENDER_MS)
      return renderedHandbook(agent.projectId)
    })
    await agent.say('The harbour office can print it as it is.')
  },
}

export default paper
