// Opens the application. On a fresh clone it installs and builds first. Arguments go to the application.
import { launch, prepareLaunch } from './launch.mjs'
import { forwardSignals, keepFilesFor } from './setup.mjs'

const application = launch(await prepareLaunch())
keepFilesFor(application)
forwardSignals(() => application)
application.on('exit', code => process.exit(code ?? 1))
