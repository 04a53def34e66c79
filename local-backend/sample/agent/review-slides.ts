/*
 * Describes a deck of slides once and derives from it both the files to deliver and the tool
 * answer that shows them. The shared helpers turn the description into slide pages; only the
 * picture is added here, since they know the deck but not what its HTML loads.
 */
import type { Delivery } from '../../agent/delivery.ts'
import { attachedPicture } from '../picture-files.ts'
import { renderedSlides, type SampleDeck, slideFiles } from '../slides.ts'

/**
 * The last slide loads `../pictures/footbridge.jpg`, so the picture's path below must keep that
 * folder and file name.
 */
const DECK: SampleDeck = {
  name: 'Design review',
  slides: [
    ['Canal footbridge', 'Three questions for the design review'],
    ['The railing', 'Posts every 1.2 m, in line with the deck boards'],
    ['The lighting', 'Low lamps on the water side, none on the town side'],
    ['The ramp', 'Six per cent, with a landing in the middle'],
    ['In the evening', '<img src="../pictures/footbridge.jpg" alt="The footbridge at dusk">'],
  ],
}

/** A sample deck of five slides with the picture that the last one shows. */
export const reviewSlides = (): readonly Delivery[] => [
  ...slideFiles(DECK),
  { path: `${DECK.name}.slides/pictures/footbridge.jpg`, content: attachedPicture('footbridge.jpg') },
]

/**
 * Uses the same DECK as the files, so a new name or slide reaches both.
 */
export const renderedReviewSlides = (projectId: string): string => renderedSlides(projectId, DECK, 1)
