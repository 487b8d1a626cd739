/*
 * Asks for one object per identifier and expects to get it. Nothing is registered here, so the
 * test passes only if loading the library has already registered both tables of
 * registered_classes.cpp.
 */
#include <gtest/gtest.h>

#include "COMSupport/com_object.h"

namespace {

// Files name their attachments by these, so none may change or go missing.
TEST(RegisteredClasses, AreMadeByTheirIdentifiersOnceTheLibraryIsLoaded) {
  // Written out instead of taken from each class's kClassId, so that a changed constant fails here
  // and does not change the expectation along with it. The rows follow the order of the main
  // table, 21 of them, and the OCR session class comes last. A class that is added to the table
  // but not here goes unchecked, so add both rows together.
  constexpr GUID kIds[] = {
      MakeGuid("8FE6F9A7-7D41-440B-8271-51566E990901"),  // InspectionExtraInfo
      MakeGuid("3630994E-30D0-455C-9D43-364CC9FE3A7A"),  // ClassificationExtraInfo
      MakeGuid("17DC233A-ABD8-43C6-99AA-3FE076743D41"),  // ClassificationParticleSession
      MakeGuid("FD2D28A2-127C-4035-8414-317C8A285F71"),  // ClassificationCustomSession
      MakeGuid("1F8F5B84-32F8-45C8-BD59-B5CECC7025AB"),  // ClassificationColourSession
      MakeGuid("AF17FE2E-E7DE-4ADC-8F04-312375FC2EB4"),  // GM2DMultipleTemplateExtraInfo
      MakeGuid("193F8263-C2E0-4ED8-9A43-D8DEAD71C2AF"),  // GHTExtraInfo
      MakeGuid("6FD2A762-777A-4F87-AE6F-812DA612704C"),  // ClassificationTextureDefectSession
      MakeGuid("D5D7B992-225A-11DF-8A39-0800200C9A66"),  // ContourExtraInfo
      MakeGuid("630EE6C4-C8D6-4CD3-9A64-D5AA98EDEAE1"),  // BinocularStereoExtraInfo
      MakeGuid("919C07EB-FB82-496F-BD03-E645A49B1C48"),  // BinocularStereoSession
      MakeGuid("1C0DDF05-6159-4D7F-B8E6-3FE5E81A8C85"),  // ObjectTrackingExtraInfo
      MakeGuid("9CA7C8B8-8476-479D-8CFF-547EA0EC5947"),  // FlatFieldCorrectionExtraInfo
      MakeGuid("1DC1DFA6-F129-4A0D-8632-4A3229E1044E"),  // ScoreMapExtraInfo
      MakeGuid("6E6059E9-9439-4768-BD5F-D83F80E91DEE"),  // PMParametersExtraInfo
      MakeGuid("1FBC7068-CE50-4F74-769C-8C5108278C51"),  // BrowserExtraInfo
      MakeGuid("A3B3C857-E5E3-4A0E-70A9-3CA4DB193CA4"),  // PatternMatchingExtraInfo
      MakeGuid("0AAFCF76-8F2F-4044-64B9-E134E5C8E134"),  // CalibrationExtraInfo
      MakeGuid("EA26B59E-F429-4B85-BE33-767187C19D2D"),  // CalibrationExtraInfo2
      MakeGuid("183A5025-9E2A-4AE5-8597-204445051EDC"),  // AIMGradingExtraInfo
      MakeGuid("A47841F7-306B-467C-928C-2B6D7F85ADF7"),  // DataMatrixGradingExtraInfo
      MakeGuid("7A4FF77E-6531-4B31-AB67-543AD0B04F7C"),  // COCRSessionExtraInfo
  };
  // The loop variable is a reference into the array, so the subtraction gives the row counted from
  // 0: a failure at row 21 means the OCR session class.
  for (const GUID& id : kIds) EXPECT_TRUE(CreateComponent<IUnknown>(id)) << "row " << &id - kIds;
}

}  // namespace
