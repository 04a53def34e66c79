import type { Scene } from '../../agent/scene.ts'
import { bridgeHandbook } from '../agent-home/bridge-handbook.ts'

const RENDER_MS = 1500

/** A document of three pages, to read and to print. */
const paper: Scene = {
  name: 'document',
  async play(agent) {
    const handbook = bridgeHandbook()
    const [folder = ''] = handbook.path.split('/')
    const name = folder.replace(/\.doc$/, '')
    await agent.say('I put the care of the bridge on three pages.')
    await agent.callTool('write', { filePath: handbook.path, content: handbook.content }, () => {
      agent.save([handbook])
      return 'Wrote the file.'
    })
    await agent.callTool('render_doc', { doc: folder }, async () => {
      await agent.wait(RENDER_MS)
      const { projectId: project_id } = agent
      return JSON.stringify({ project_id, doc: name, title: name, format: 'paged_html', rev: '1' })
    })
    await agent.say('The harbour office can print it as it is.')
  },
}

export default paper
