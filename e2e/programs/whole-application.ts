// The whole application without its long pauses: questions follow each other and answers are analysed at once.
import { getSearchResultAnalysisService } from '../../main/analysis/search-result-analysis-service'
import type { Services } from '../../main/app/services'
import { started } from '../../main/start'

const { questionSearch } = ((await started) as Services).searches!

const search = questionSearch.search.bind(questionSearch)
questionSearch.search = (request, signal) => search(request, signal, { throttleDelayMs: () => 10 })
setInterval(() => getSearchResultAnalysisService().processNext(), 100).unref()
