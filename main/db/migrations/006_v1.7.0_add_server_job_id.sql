ALTER TABLE search_result_analysis_jobs ADD COLUMN server_job_id TEXT;
