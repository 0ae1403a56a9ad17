-- The dashboards filter a brand's answers by these columns. With all of them in one index, they read the table, which
-- holds the long texts, only for the answers that they show.
CREATE INDEX IF NOT EXISTS idx_search_results_brand_list
  ON search_results (brand_id, completed_at, platform_code, question_type, status, id);
DROP INDEX IF EXISTS idx_search_results_brand_completed;
DROP INDEX IF EXISTS idx_search_results_brand_completed_platform_type;
