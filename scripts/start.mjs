// Opens the application. On a fresh clone it installs and builds first. Arguments go to the application.
import { launch, prepareLaunch } from './launch.mjs'
import { forwardSignals } from './setup.mjs'

const application = launch(await prepareLaunch())
forwardSignals(() => application)
application.on('exit', code => process.exit(code ?? 1))
