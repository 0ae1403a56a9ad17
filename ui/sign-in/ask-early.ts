import { askForUserEarly } from './stored-session'

askForUserEarly()
