/* Optional details of a play: parameters, and addresses to pull from in place of the service's.
 * Usable from C. One thread at a time uses a record. Null arguments change nothing. */
#pragma once

#include "tivora/export.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct VumoStreamExtraPlayInfo VumoStreamExtraPlayInfo;

TIVORA_API VumoStreamExtraPlayInfo* vumo_stream_extra_info_create(void);
TIVORA_API void vumo_stream_extra_info_destroy(VumoStreamExtraPlayInfo* info);
/* Replaces the parameters. */
TIVORA_API void vumo_stream_extra_info_set_params(VumoStreamExtraPlayInfo* info,
                                                  const char* params);
/* Each adds one address; they are tried in the order added. */
TIVORA_API void vumo_stream_extra_info_add_rtmp_url(VumoStreamExtraPlayInfo* info, const char* url);
TIVORA_API void vumo_stream_extra_info_add_flv_url(VumoStreamExtraPlayInfo* info, const char* url);

#ifdef __cplusplus
}
#endif
