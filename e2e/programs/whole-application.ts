// The whole application. Its agent, who asks the AI platforms, is played by the test; answers are analysed at once.
import { getSearchResultAnalysisService } from '../../main/analysis/search-result-analysis-service'
import type { Services } from '../../main/app/services'
import { answer } from '../../main/ipc/ipc-envelope'
import { started } from '../../main/start'

const { application, searches } = (await started) as Services

const timing = { throttleDelayMs: () => 10 }
application.ipc.handle('agent-transport:request', (_, request: any) =>
  answer('agent-transport:request', () => {
    // The workspace's own calls name a method. They stay pending, because the end of a run closes the page.
    if (request.type) return new Promise(() => {})
    return searches!.questionSearch.search(request, undefined, timing)
  }),
)
setInterval(() => getSearchResultAnalysisService().processNext(), 100).unref()
