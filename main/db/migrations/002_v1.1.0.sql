ALTER TABLE search_result_analysis_jobs ADD COLUMN origin_run_id TEXT;

ALTER TABLE geo_article_publishes ADD COLUMN preview_url TEXT;
ALTER TABLE geo_article_publishes ADD COLUMN platform_article_id TEXT;
ALTER TABLE geo_article_publishes ADD COLUMN doc_path TEXT;
ALTER TABLE geo_article_publishes ADD COLUMN doc_id TEXT;
ALTER TABLE geo_article_publishes ADD COLUMN type TEXT NOT NULL DEFAULT 'published';
ALTER TABLE geo_article_publishes ADD COLUMN publisher TEXT;
ALTER TABLE geo_article_publishes ADD COLUMN check_count INTEGER NOT NULL DEFAULT 0;
ALTER TABLE geo_article_publishes ADD COLUMN last_checked_at TEXT;

CREATE INDEX IF NOT EXISTS idx_ap_doc_id ON geo_article_publishes (doc_id);
CREATE INDEX IF NOT EXISTS idx_ap_publisher ON geo_article_publishes (publisher);
CREATE INDEX IF NOT EXISTS idx_ap_brand_publisher ON geo_article_publishes (brand_id, publisher);
CREATE INDEX IF NOT EXISTS idx_ap_status ON geo_article_publishes (status);
CREATE INDEX IF NOT EXISTS idx_ap_brand_status ON geo_article_publishes (brand_id, status);
CREATE INDEX IF NOT EXISTS idx_ap_platform_article_id ON geo_article_publishes (platform_article_id);
CREATE INDEX IF NOT EXISTS idx_brands_status ON brands (status);
