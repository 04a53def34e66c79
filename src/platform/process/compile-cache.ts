import { getCompileCacheDir } from 'node:module'

/**
 * Returns the variables for a thread or a Node process of our own. Neither inherits the compile cache, and without one
 * it strips the types of all its files at every start.
 */
export const variablesWithCompileCache = (): NodeJS.ProcessEnv => {
  const folder = getCompileCacheDir()
  return { ...process.env, ...(folder && { NODE_COMPILE_CACHE: folder }) }
}
