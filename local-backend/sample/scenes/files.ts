/*
 * Delivers a fixed set of sample files in a single call, between two spoken sentences. The text
 * files come from a table of paths and descriptions, while the picture, the PDF, the Word document
 * and the archive are listed one by one with their own content.
 */
import type { Scene } from '../../agent/scene.ts'
import { attachmentNamed } from '../attachments.ts'
import { attachedPicture } from '../picture-files.ts'
import { Random } from '../random.ts'
import { attachedFile, readSampleFile } from '../sample-files.ts'

/**
 * Each key is both the name of the sample file to read and the path under which it is delivered.
 * The closing sentence counts five texts and nine files in fixed words, so it has to change along
 * with this table.
 */
const TEXTS = {
  'Care of the bridge.md': 'What to do with the deck, and when',
  'Guests of the opening.csv': 'Everybody who has been invited',
  'lamps.json': 'When each lamp goes on',
  'tide.py': 'Works out the next high tide',
  'Sign at the bridge.html': 'The sign, ready to print',
}

/**
 * The size follows the spread and so replaces one from attachmentNamed: 24 * 1024 is 24,576 bytes.
 */
const archive = { ...attachmentNamed('photos.zip', new Random(87)), size: 24 * 1024 }

/** Delivers one file of each kind that the application can preview. */
const files: Scene = {
  name: 'files',
  async play(agent) {
    await agent.say('I look for what you need.')
    await agent.deliver([
      ...Object.entries(TEXTS).map(([path, description]) => ({
        path,
        description,
        content: readSampleFile(path).toString(),
      })),
      {
        path: 'pictures/Footbridge.jpg',
        description: 'The bridge in the evening',
        content: attachedPicture('footbridge.jpg', 'Footbridge.jpg'),
      },
      {
        path: 'Drawings as built.pdf',
        description: 'The last set of plans',
        content: attachedFile('Drawings as built.pdf'),
      },
      {
        path: 'Minutes of the handover.docx',
        description: 'What was agreed when the bridge was handed over',
        content: attachedFile('Minutes of the handover.docx'),
      },
      { path: 'photos.zip', description: 'All photos of the opening', content: archive },
    ])
    await agent.say('Here are nine files: five texts, a picture, the drawings, the minutes and an archive.')
  },
}

export default files
