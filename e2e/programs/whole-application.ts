// The whole application, except that answers are analysed at once.
import { getSearchResultAnalysisService } from '../../main/analysis/search-result-analysis-service'
import { started } from '../../main/start'

await started
setInterval(() => getSearchResultAnalysisService().processNext(), 100).unref()
