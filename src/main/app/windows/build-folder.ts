import { join } from 'node:path'

/** The folder with the built UI and the scripts that run beside its pages. */
export const buildFolder = join(import.meta.dirname, '../../../../build')
