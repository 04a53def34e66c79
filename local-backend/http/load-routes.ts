/*
 * Imports the route modules found on disk and merges their default exports into one list. The
 * result is sorted by precision, so whoever tries the routes in turn can take the first match.
 */
import { readdir } from 'node:fs/promises'
import type { Route } from '../router.ts'
import { byPrecision } from './endpoints.ts'

const allRoutes = new URL('../routes/', import.meta.url)

/**
 * Loads the routes of every file below `routes/`, or of one folder there. A new file needs no registration.
 */
export const loadRoutes = async (subfolder = ''): Promise<Route[]> => {
  // A subfolder needs its trailing slash: with "mail", names would be read from routes/mail but
  // resolved against routes/.
  const folder = new URL(subfolder, allRoutes)
  const names = await readdir(folder, { recursive: true })
  const files = names.filter(name => name.endsWith('.ts') && !name.endsWith('.test.ts'))
  const routes = (await Promise.all(files.map(file => importRoutes(new URL(file, folder))))).flat()
  const endpoints = routes.map(route => route.endpoint)
  // Checked before the sort, since `byPrecision` never returns 0 for equal endpoints.
  const twice = endpoints.find((endpoint, index) => endpoints.indexOf(endpoint) !== index)
  if (twice) throw new Error(`Two routes answer ${twice}`)
  return routes.sort(byPrecision)
}

const importRoutes = async ({ href }: URL): Promise<readonly Route[]> => {
  const { default: routes }: { default?: readonly Route[] } = await import(href)
  if (!routes) throw new Error(`${href} exports no routes. Shared code belongs outside that folder`)
  return routes
}
