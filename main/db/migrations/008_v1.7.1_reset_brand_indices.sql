-- Start-up computes the indices anew from the stored answers.
DELETE FROM geo_brand_indices;
