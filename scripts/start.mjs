// Opens the application. On a fresh clone it installs and builds first. Arguments go to the application.
import { forwardSignals, launch, prepareLaunch } from './launch.mjs'

const application = launch(await prepareLaunch())
forwardSignals(() => application)
application.on('exit', code => process.exit(code ?? 1))
