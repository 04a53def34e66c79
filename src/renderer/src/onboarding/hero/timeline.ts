// The time of the animation that welcomes a new user: four short scenes in a loop. A place in the loop runs from 0 to 1,
// and so does the progress of each scene. All moments of a scene are given in its progress.

import { clamp01, segment } from './easing.ts'

export const SCENE_KEYS = ['connect', 'calendar', 'agent', 'sort'] as const
export type SceneKey = (typeof SCENE_KEYS)[number]

const SCENE_SECONDS = [5, 3.9, 6, 6] as const
const SCENE_COUNT = SCENE_KEYS.length
export const LOOP_SECONDS = SCENE_SECONDS.reduce((sum, seconds) => sum + seconds, 0)
/** How long the previous scene fades out at the start of a scene. */
const HANDOVER_SECONDS = 0.75

export const CANVAS_W = 600
export const CANVAS_H = 280

// The application's icon takes in what flies to it, then waits at the side during the other scenes.
export const ICON_SIZE = 88
export const ICON_SEAT = { x: 300, y: 140 } as const
export const CONNECT_ICON_DROP = 30
export const ICON_DOCK = { x: 64, y: 140 } as const
export const ICON_DOCK_SCALE = 0.6

export const CONNECT_MARK_COUNT = 4
export const connectLaunch = (mark: number): number => 0.2 + 0.11 * mark
export const connectContact = (mark: number): number => connectLaunch(mark) + 0.045
export const connectArrive = (mark: number): number => connectLaunch(mark) + 0.1
export const CONNECT_RISE = 0.6
export const CONNECT_DONE = 0.7

export const sortLaunch = (chip: number): number => 0.26 + 0.14 * chip
export const sortLanded = (chip: number): number => sortLaunch(chip) + 0.1
export const sortArrive = (chip: number): number => sortLaunch(chip) + 0.26

export type HeroFrame = Readonly<{
  /** The scene on stage. */
  index: number
  previous: number
  p: number
  /** How far the scene on stage has taken over from the previous one. */
  handover: number
}>

const secondsOf = (index: number): number => SCENE_SECONDS[index] ?? 0

const sceneStart = (index: number): number =>
  SCENE_SECONDS.slice(0, index).reduce((sum, seconds) => sum + seconds, 0)

export const handoverFractionOf = (index: number): number => HANDOVER_SECONDS / secondsOf(index)

const wrap = (value: number): number => {
  const rest = value % 1
  return rest < 0 ? rest + 1 : rest
}

/** Returns what to draw at a place of the loop. The loop begins where the first scene has already taken over. */
export const resolveFrame = (value: number): HeroFrame => {
  const seconds = (wrap(value) * LOOP_SECONDS + HANDOVER_SECONDS) % LOOP_SECONDS
  let index = 0
  while (index < SCENE_COUNT - 1 && seconds >= sceneStart(index + 1)) index++
  const p = clamp01((seconds - sceneStart(index)) / secondsOf(index))
  return {
    index,
    previous: (index + SCENE_COUNT - 1) % SCENE_COUNT,
    p,
    handover: segment(p, 0, handoverFractionOf(index)),
  }
}

const valueFor = (index: number, p: number): number =>
  wrap((sceneStart(index) + p * secondsOf(index) - HANDOVER_SECONDS) / LOOP_SECONDS)

/**
 * Returns the place of the loop for a scene that the user chooses. A still picture shows its end, where everything has
 * found its place.
 */
export const jumpValueFor = (index: number, reduceMotion: boolean): number =>
  valueFor(index, reduceMotion ? 0.95 : handoverFractionOf(index))
