// The running version lets a new one take its place only after this file of the new one has run well with its own Node. So
// the file keeps its name. It loads what a start loads and opens nothing: where a library is missing, it fails.

import '#start/boot'
import '#start/start-application'

process.exit()
