import { serveThread } from './dispatch.ts'
import { createMailStore } from './mail-store/mail-store.ts'

serveThread({
  file: { name: 'sqlite', build: surroundings => createMailStore(surroundings) },
  onConnection: [],
})
